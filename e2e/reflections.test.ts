/** Tests chats with the AI, on their own page and beside an entry. */

import { expect, test } from 'vitest'
import { disturbAiService, startApplicationForTests } from './application.ts'
import { openNewJournal, submitEncryptionPassword } from './new-journal.ts'

const orvale = startApplicationForTests()

const composer = () => orvale.page.getByRole('textbox', { name: 'Message' }).last()
const conversation = () => orvale.page.getByRole('region', { name: 'Chat' }).last()
const clickButton = (name: string) => orvale.page.getByRole('button', { name, exact: true }).click()

async function sendPrompt(question: string) {
  await composer().click()
  await orvale.page.keyboard.press('End')
  await orvale.page.keyboard.type(question)
  await orvale.page.keyboard.press('Enter')
}

test('a reply links to the moment that it cites', async () => {
  const { page } = orvale
  await openNewJournal(page)
  await page.evaluate(`(async () => {
    const content = [{ type: 'paragraph', content: [{ type: 'text', text: 'We swam in the cold lake before breakfast.', styles: {} }] }]
    const entry = await database.entries.upsert({ entry_date: '2026-12-24', content: JSON.stringify(content), updated_at: null })
    await database.entries.markFinished(entry.id, true)
    while ((await database.moments.getAll()).moments.length === 0) await new Promise((resolve) => setTimeout(resolve, 200))
  })()`)

  await page.getByRole('link', { name: 'Chat' }).click()
  await sendPrompt('When was I last at the lake?')
  const source = conversation().getByRole('button', { name: /^Moment:/ })
  // Click at the beginning of the link. If the link is wrapped into a second line, there may be no text in its middle.
  await source.click({ position: { x: 4, y: 8 } })
  await page.getByRole('dialog', { name: 'Moment details' }).getByText('cold lake').first().waitFor()
  await page.goBack()
  await source.waitFor()
  await page.getByRole('navigation', { name: 'breadcrumb' }).getByText(/lake/i).waitFor()
})

test('the prompt does not move on the screen while its reply arrives, even on a slow machine', async () => {
  const { page } = orvale
  const content = Array.from({ length: 25 }, (_, index) => `Day ${index}: ${'word '.repeat(60)}`).join('\n\n')
  await disturbAiService({ kind: 'reply', holding: '"role":"tool"', content, delayMs: 3000, times: 1 })
  await sendPrompt('And the winter before?')
  await conversation().getByText('Thinking…').waitFor()
  await page.evaluate(WAIT_UNTIL_STILL)
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Emulation.setCPUThrottlingRate', { rate: 4 })
  const promptPositions = await page.evaluate<number[]>(`(async () => {
    const prompt = [...document.querySelectorAll('[data-prompt]')].at(-1)
    const positions = new Set()
    const end = performance.now() + 20_000
    let frames = 0
    while (performance.now() < end && frames < 30) {
      await new Promise(requestAnimationFrame)
      positions.add(Math.round(prompt.getBoundingClientRect().top))
      if (document.querySelector('[aria-label="Send message"]')) frames++
    }
    return [...positions]
  })()`)
  await devtools.send('Emulation.setCPUThrottlingRate', { rate: 1 })
  expect(promptPositions).toHaveLength(1)
  await conversation().getByText('Day 24: word').waitFor()
  await clickButton('Scroll to latest message')
})

/** Waits until the last prompt has stopped moving. Runs in the page. */
const WAIT_UNTIL_STILL = `(async () => {
  const prompt = [...document.querySelectorAll('[data-prompt]')].at(-1)
  let lastTop = null
  let stillFrames = 0
  while (stillFrames < 20) {
    await new Promise(requestAnimationFrame)
    const { top } = prompt.getBoundingClientRect()
    stillFrames = top === lastTop ? stillFrames + 1 : 0
    lastTop = top
  }
})()`

test('a chat beside an entry knows the text that is being written', async () => {
  const { page } = orvale
  await page.goto(page.url().replace(/#.*/, '#/journal'))
  await clickButton('Entry chats')
  await composer().click()
  await page.keyboard.type('How was')
  await page.locator('main .bn-editor').click()
  await page.keyboard.type('It rained all day, and I liked it.')
  await composer()
    .getByText(/2027|20\d\d/)
    .waitFor()
  await sendPrompt(' my day?')
  await page.keyboard.type('And yesterday?')
  await conversation().getByText('liked it').waitFor()
  await composer().getByText('And yesterday?').waitFor()
  await page.locator('main .bn-editor').click()
  await page.keyboard.type(' Then the sun came.')
  expect(await page.locator('main .bn-editor').innerText()).toContain('Then the sun came.')
})

test('a prompt that is being edited is kept if the program is killed', async () => {
  const { page } = orvale
  await conversation().getByText('How was').hover()
  await clickButton('Rewind to here')
  await composer().click()
  await page.keyboard.press('End')
  await page.keyboard.type(' In <the end>, I mean.')
  await expect
    .poll(() =>
      page.evaluate(`(async () => {
    const [chat] = await database.chats.list()
    return (await database.chatMessages.getRewind(chat.id)).draft
  })()`),
    )
    .toContain('I mean.')
  await orvale.kill()
  await orvale.start()
  await submitEncryptionPassword(orvale.page)
  await orvale.page.getByRole('link', { name: 'Chat' }).waitFor()
  const id = await orvale.page.evaluate<string>('database.chats.list().then(([chat]) => chat.id)')
  await orvale.page.evaluate(`location.hash = '#/reflect?id=${id}'`)
  await composer().getByText('In <the end>, I mean.').waitFor()
  await clickButton('Restore message')
  await conversation().getByText('liked it').waitFor()
})

test.each([
  ['on its own page', '#/reflect', []],
  ['beside a day', '#/journal', ['Entry chats', 'Add chat']],
])('a first prompt %s gets its reply even if the user leaves at once', async (place, address, buttons) => {
  const { page } = orvale
  await page.evaluate(`location.hash = '#/home'`)
  await composer().waitFor({ state: 'detached' })
  await page.evaluate(`location.hash = '${address}'`)
  for (const name of buttons) await clickButton(name)
  await sendPrompt(` Was it warm ${place}?`)
  await page.evaluate(`location.hash = '#/home'`)
  const readNewestChat = () =>
    page.evaluate(`(async () => {
      const [chat] = await database.chats.list()
      return database.chatMessages.listByChatId(chat.id)
    })()`)
  await expect
    .poll(readNewestChat)
    .toMatchObject([{ content: expect.stringContaining(`Was it warm ${place}?`) }, { role: 'assistant' }])
  expect(page.url()).toContain('#/home')
})

test('a prompt that was not sent is kept beside its entry', async () => {
  const { page } = orvale
  await page.evaluate(`location.hash = '#/journal'`)
  await clickButton('Entry chats')
  await clickButton('Add chat')
  await composer().click()
  await page.keyboard.type('And tomorrow')
  // This is the third tab. There is no space for it beside the others, so the row of tabs must scroll.
  const isInView = () =>
    page.evaluate(`(() => {
      const tab = document.querySelector('[role=tab][aria-selected=true]')
      const [{ left, right }, strip] = [tab, tab.parentElement.parentElement].map((box) => box.getBoundingClientRect())
      return left >= strip.left && right <= strip.right
    })()`)
  await expect.poll(isInView).toBe(true)
  await page.evaluate(`location.hash = '#/home'`)
  await page.getByRole('button', { name: 'Entry chats' }).waitFor({ state: 'detached' })
  await page.evaluate(`location.hash = '#/journal'`)
  await clickButton('Entry chats')
  await composer().getByText('And tomorrow').waitFor()
})

test('the window opens again if it was closed without a confirmation during a reply', async () => {
  await disturbAiService({ kind: 'reply', content: 'It was a long winter.', delayMs: 5000, times: 1 })
  await sendPrompt('And the winter?')
  await conversation().getByText('Thinking…').waitFor()
  await orvale.page.close()
  await orvale.connectToWindow()
  const id = await orvale.page.evaluate<string>('database.chats.list().then(([chat]) => chat.id)')
  await orvale.page.evaluate(`location.hash = '#/reflect?id=${id}'`)
  await conversation().getByText('It was a long winter.').waitFor()
})
