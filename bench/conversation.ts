import type { Page } from 'playwright-core'
import { startWithTenYears } from '#dev/journal/hand-over.ts'
import { Application, disturbAiService } from '#e2e/application.ts'
import { unlock } from '#e2e/new-journal.ts'
import { type Figure, median } from './figures.ts'

/** The longest conversation of the ten-year journal, 250 long exchanges, in the last build; drawn without a graphics card. */
export async function figures(): Promise<Figure[]> {
  const orvale = new Application()
  try {
    await startWithTenYears(orvale)
    await unlock(orvale.page)
    const { page } = orvale
    await page.getByRole('link', { name: 'Chat' }).click()
    await page.getByRole('textbox', { name: 'Message' }).waitFor()
    const id = await page.evaluate<string>(`(async () => {
      const [longest] = await database.chats.list()
      return longest.id
    })()`)

    const openings: number[] = []
    for (let run = 0; run < 9; run++) openings.push(await open(page, id))
    await page.waitForTimeout(3000) // the beginning follows
    return [
      { what: 'open 250 exchanges, to the last messages', ms: median(openings), budget: 100 },
      ...(await answer(page)),
      ...(await write(page)),
    ]
  } finally {
    await orvale.end()
  }
}

/** From the press on a link to the picture. */
async function open(page: Page, id: string): Promise<number> {
  return page.evaluate<number>(`(async () => {
    const frame = () => new Promise(requestAnimationFrame)
    location.hash = '#/home'
    await new Promise((resolve) => setTimeout(resolve, 1000))
    const start = performance.now()
    location.hash = '#/reflect?id=${id}'
    while (!document.querySelector('[data-message-id]')) await frame()
    await new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = resolve // once this frame is drawn
      port2.postMessage(0)
    })
    return performance.now() - start
  })()`)
}

/** While a reply is written, and when its 1,500 words with 60 sources appear. */
async function answer(page: Page): Promise<Figure[]> {
  const source = (index: number) => `[the evening ${index}](citation:S${(index % 20) + 1})`
  const paragraph = (index: number) => `${'word '.repeat(50)}${[0, 1].map((add) => source(2 * index + add)).join(', ')}`
  const content = Array.from({ length: 30 }, (_, index) => paragraph(index)).join('\n\n')
  await disturbAiService({ kind: 'reply', holding: '"role":"tool"', content, pieceMs: 40, times: 1 })

  await say(page, 'And the lake?')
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
    { what: 'slowest frame when 1,500 words appear', ms: appearing, budget: 50 },
  ]
}

async function say(page: Page, text: string): Promise<void> {
  // Looking for it by its name would lay out every message.
  await page.evaluate(`document.querySelector('form .bn-editor').focus()`)
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}

async function write(page: Page): Promise<Figure[]> {
  await page.evaluate(`document.querySelector('form .bn-editor').focus()`)
  await page.keyboard.insertText('word '.repeat(2000))
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
  const readTime = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics')
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000
  }
  const letters = 40
  const start = await readTime()
  for (let letter = 0; letter < letters; letter++) await page.keyboard.press('a')
  const letterTime = ((await readTime()) - start) / letters

  await page.keyboard.press('Control+a')
  await page.keyboard.press('Delete')
  const searches: number[] = []
  for (const word of ['la', 'to', 'mo', 'fe', 'jo']) {
    await page.keyboard.type(`@${word.slice(0, 1)}`)
    searches.push(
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
    { what: 'a letter behind 2,000 words', ms: letterTime, budget: 16 },
    { what: '"@" and two letters, to the list', ms: median(searches), budget: 100 },
  ]
}
