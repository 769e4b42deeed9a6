import type { Page } from 'playwright-core'
import { startWithTenYearJournal } from '#dev/journal/start-with-ten-years.ts'
import { Application, disturbAiService } from '#e2e/application.ts'
import { unlock } from '#e2e/new-journal.ts'
import { type Measurement, median } from './measurement.ts'

/**
 * Measures the page with the longest reflection of the ten-year journal, which has 250 questions and replies. Needs a
 * build (`npm run build`). The browser draws without a graphics card.
 */
export async function measure(): Promise<Measurement[]> {
  const orvale = new Application()
  try {
    await startWithTenYearJournal(orvale)
    await unlock(orvale.page)
    const { page } = orvale
    await page.getByRole('link', { name: 'Chat' }).click()
    await page.getByRole('textbox', { name: 'Message' }).waitFor()
    const id = await page.evaluate<string>(`(async () => {
      const [longest] = await database.chats.list()
      return longest.id
    })()`)

    const openingTimes: number[] = []
    for (let run = 0; run < 9; run++) openingTimes.push(await measureOpening(page, id))
    await page.waitForTimeout(3000) // until the older messages have been loaded, too
    return [
      { what: 'open 250 questions and replies', ms: median(openingTimes), budget: 100 },
      ...(await measureReply(page)),
      ...(await measureTyping(page)),
    ]
  } finally {
    await orvale.end()
  }
}

/** Measures the time from the click on a link until the messages have been drawn. */
async function measureOpening(page: Page, id: string): Promise<number> {
  return page.evaluate<number>(`(async () => {
    const frame = () => new Promise(requestAnimationFrame)
    location.hash = '#/home'
    await new Promise((resolve) => setTimeout(resolve, 1000))
    const start = performance.now()
    location.hash = '#/reflect?id=${id}'
    while (!document.querySelector('[data-message-id]')) await frame()
    await new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = resolve // called after this frame has been drawn
      port2.postMessage(0)
    })
    return performance.now() - start
  })()`)
}

/** Measures the slowest frame while the AI writes a reply, and when its 1,500 words with 60 sources are shown. */
async function measureReply(page: Page): Promise<Measurement[]> {
  const source = (index: number) => `[the evening ${index}](citation:S${(index % 20) + 1})`
  const paragraph = (index: number) => `${'word '.repeat(50)}${[0, 1].map((add) => source(2 * index + add)).join(', ')}`
  const content = Array.from({ length: 30 }, (_, index) => paragraph(index)).join('\n\n')
  await disturbAiService({ kind: 'reply', holding: '"role":"tool"', content, pieceMs: 40, times: 1 })

  await sendMessage(page, 'And the lake?')
  const [running, appearing] = await page.evaluate<[number, number]>(`(async () => {
    const isAnswered = () => document.querySelector('[data-message-id]:last-of-type a, [aria-label="Send message"]')
    const slowest = async (goesOn) => {
      const times = [await new Promise(requestAnimationFrame)]
      while (goesOn(times.length)) times.push(await new Promise(requestAnimationFrame))
      return Math.floor(Math.max(...times.slice(1).map((time, index) => time - times[index])))
    }
    await new Promise((resolve) => setTimeout(resolve, 1000))
    const running = await slowest((frames) => frames < 60)
    while (!document.querySelector('[aria-label="Send message"]')) {
      window.last = await slowest((frames) => frames < 20 && !isAnswered())
    }
    return [running, Math.max(window.last, await slowest((frames) => frames < 30))]
  })()`)
  return [
    { what: 'slowest frame while a reply is written', ms: running, budget: 33 },
    { what: 'slowest frame when its 1,500 words appear', ms: appearing, budget: 50 },
  ]
}

async function sendMessage(page: Page, text: string): Promise<void> {
  // Don't look for the text field by its label. The browser would first have to lay out all messages.
  await page.evaluate(`document.querySelector('form .bn-editor').focus()`)
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}

async function measureTyping(page: Page): Promise<Measurement[]> {
  await page.evaluate(`document.querySelector('form .bn-editor').focus()`)
  await page.keyboard.insertText('word '.repeat(2000))
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
  const readTime = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics')
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000
  }
  const keyPresses = 40
  const start = await readTime()
  for (let keyPress = 0; keyPress < keyPresses; keyPress++) await page.keyboard.press('a')
  const timePerKeyPress = ((await readTime()) - start) / keyPresses

  await page.keyboard.press('Control+a')
  await page.keyboard.press('Delete')
  const searchTimes: number[] = []
  for (const word of ['la', 'to', 'mo', 'fe', 'jo']) {
    await page.keyboard.type(`@${word.slice(0, 1)}`)
    searchTimes.push(
      await page.evaluate<number>(`(async () => {
        const start = performance.now()
        document.execCommand('insertText', false, '${word.slice(1)}')
        while (!document.querySelector('[role=listbox] [role=option]')) await new Promise(requestAnimationFrame)
        return performance.now() - start
      })()`),
    )
    await page.keyboard.press('Escape')
    await page.keyboard.press('Control+a')
    await page.keyboard.press('Delete')
  }
  return [
    { what: 'type a letter after 2,000 words', ms: timePerKeyPress, budget: 16 },
    { what: 'type "@" and two letters, until the list opens', ms: median(searchTimes), budget: 100 },
  ]
}
