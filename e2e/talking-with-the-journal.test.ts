/** Somebody talks with their journal, on its own page and beside the day that they write. */

import { expect, test } from 'vitest'
import { disturbAiService, useApplication } from './application.ts'
import { openNewJournal, unlock } from './new-journal.ts'

const orvale = useApplication()

const composer = () => orvale.page.getByRole('textbox', { name: 'Message' }).last()
const answers = () => orvale.page.getByRole('region', { name: 'Chat' }).last()
const press = (name: string) => orvale.page.getByRole('button', { name, exact: true }).click()

async function ask(question: string) {
  await composer().click()
  await orvale.page.keyboard.press('End')
  await orvale.page.keyboard.type(question)
  await orvale.page.keyboard.press('Enter')
}

test('an answer leads back to the day that it comes from', async () => {
  const { page } = orvale
  await openNewJournal(page)
  await page.evaluate(`(async () => {
    const content = [{ type: 'paragraph', content: [{ type: 'text', text: 'We swam in the cold lake before breakfast.', styles: {} }] }]
    const entry = await database.entries.upsert({ entry_date: '2026-12-24', content: JSON.stringify(content), updated_at: null })
    await database.entries.markFinished(entry.id, true)
    while ((await database.moments.getAll()).moments.length === 0) await new Promise((resolve) => setTimeout(resolve, 200))
  })()`)

  await page.getByRole('link', { name: 'Chat' }).click()
  await ask('When was I last at the lake?')
  const source = answers().getByRole('button', { name: /^Moment:/ })
  await source.click({ position: { x: 4, y: 8 } }) // it may stand in two lines
  await page.getByRole('dialog', { name: 'Moment details' }).getByText('cold lake').first().waitFor()
  await page.goBack()
  await source.waitFor()
  await page.getByRole('navigation', { name: 'breadcrumb' }).getByText(/lake/i).waitFor()
})

test('the prompt stands still while its answer comes, however slow the machine is', async () => {
  const { page } = orvale
  const content = Array.from({ length: 25 }, (_, index) => `Day ${index}: ${'word '.repeat(60)}`).join('\n\n')
  await disturbAiService({ kind: 'reply', holding: '"role":"tool"', content, delayMs: 3000, times: 1 })
  await ask('And the winter before?')
  await answers().getByText('Thinking…').waitFor()
  await page.evaluate(waitUntilStill)
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Emulation.setCPUThrottlingRate', { rate: 4 })
  const heights = await page.evaluate<number[]>(`(async () => {
    const prompt = [...document.querySelectorAll('[data-prompt]')].at(-1)
    const heights = new Set()
    const end = performance.now() + 20_000
    let frames = 0
    while (performance.now() < end && frames < 30) {
      await new Promise(requestAnimationFrame)
      heights.add(Math.round(prompt.getBoundingClientRect().top))
      if (document.querySelector('[aria-label="Send message"]')) frames++
    }
    return [...heights]
  })()`)
  await devtools.send('Emulation.setCPUThrottlingRate', { rate: 1 })
  expect(heights).toHaveLength(1)
  await answers().getByText('Day 24: word').waitFor()
  await press('Scroll to latest message')
})

/** The last prompt glides to its place. Runs in the page. */
const waitUntilStill = `(async () => {
  const prompt = [...document.querySelectorAll('[data-prompt]')].at(-1)
  for (let top, frames = 0; frames < 20; ) {
    await new Promise(requestAnimationFrame)
    const now = prompt.getBoundingClientRect().top
    frames = now === top ? frames + 1 : 0
    top = now
  }
})()`

test('a day that is being written is the first source of its own chat', async () => {
  const { page } = orvale
  await page.goto(page.url().replace(/#.*/, '#/journal'))
  await press('Entry chats')
  await composer().click()
  await page.keyboard.type('How was')
  await page.locator('main .bn-editor').click()
  await page.keyboard.type('It rained all day, and I liked it.')
  await composer()
    .getByText(/2027|20\d\d/)
    .waitFor()
  await ask(' my day?')
  await page.keyboard.type('And yesterday?')
  await answers().getByText('liked it').waitFor()
  await composer().getByText('And yesterday?').waitFor()
  await page.locator('main .bn-editor').click()
  await page.keyboard.type(' Then the sun came.')
  expect(await page.locator('main .bn-editor').innerText()).toContain('Then the sun came.')
})

test('an edited prompt outlives the program', async () => {
  const { page } = orvale
  await answers().getByText('How was').hover()
  await press('Rewind to here')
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
  await unlock(orvale.page)
  await orvale.page.getByRole('link', { name: 'Chat' }).waitFor()
  const id = await orvale.page.evaluate<string>('database.chats.list().then(([chat]) => chat.id)')
  await orvale.page.evaluate(`location.hash = '#/reflect?id=${id}'`)
  await composer().getByText('In <the end>, I mean.').waitFor()
  await press('Restore message')
  await answers().getByText('liked it').waitFor()
})

test.each([
  ['on its own page', '#/reflect', []],
  ['beside a day', '#/journal', ['Entry chats', 'Add chat']],
])('a first question %s is answered, also when one leaves at once', async (place, address, buttons) => {
  const { page } = orvale
  await page.evaluate(`location.hash = '#/home'`)
  await composer().waitFor({ state: 'detached' })
  await page.evaluate(`location.hash = '${address}'`)
  for (const name of buttons) await press(name)
  await ask(` Was it warm ${place}?`)
  await page.evaluate(`location.hash = '#/home'`)
  const readNewest = () =>
    page.evaluate(`(async () => {
      const [chat] = await database.chats.list()
      return database.chatMessages.listByChatId(chat.id)
    })()`)
  await expect
    .poll(readNewest)
    .toMatchObject([{ content: expect.stringContaining(`Was it warm ${place}?`) }, { role: 'assistant' }])
  expect(page.url()).toContain('#/home')
})

test('a question that was not sent waits beside its day', async () => {
  const { page } = orvale
  await page.evaluate(`location.hash = '#/journal'`)
  await press('Entry chats')
  await press('Add chat')
  await composer().click()
  await page.keyboard.type('And tomorrow')
  // The third of its tabs, for which there is no room beside the others.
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
  await press('Entry chats')
  await composer().getByText('And tomorrow').waitFor()
})

test('a window that is gone without its question comes back, since a reply is still written', async () => {
  await disturbAiService({ kind: 'reply', content: 'It was a long winter.', delayMs: 5000, times: 1 })
  await ask('And the winter?')
  await answers().getByText('Thinking…').waitFor()
  await orvale.page.close()
  await orvale.findWindow()
  const id = await orvale.page.evaluate<string>('database.chats.list().then(([chat]) => chat.id)')
  await orvale.page.evaluate(`location.hash = '#/reflect?id=${id}'`)
  await answers().getByText('It was a long winter.').waitFor()
})
