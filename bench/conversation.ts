import type { Page } from 'playwright-core'
import { startWithTenYearJournal } from '#dev/journal/start-with-ten-years.ts'
import { Application, disturbAiService } from '#e2e/application.ts'
import { submitEncryptionPassword } from '#e2e/new-journal.ts'
import { type Measurement, median, medianOfRuns } from './measurement.ts'
import { createProcessorTimer } from './page-timing.ts'

/**
 * Measures the page with the longest conversation in the ten-year journal: 250 questions and replies. Needs a build
 * (`npm run build`). The browser draws without a graphics card.
 */
export async function measureConversationPage(): Promise<Measurement[]> {
  const orvale = new Application()
  try {
    await startWithTenYearJournal(orvale)
    await submitEncryptionPassword(orvale.page)
    const { page } = orvale
    await page.getByRole('link', { name: 'Chat' }).click()
    await page.getByRole('textbox', { name: 'Message' }).waitFor()
    const chatId = await page.evaluate<string>('database.chats.list().then(([longest]) => longest.id)')
    const openingTime = await medianOfRuns(9, () => measureOpening(page, chatId))
    await page.waitForTimeout(3000) // until the older messages have been loaded, too
    return [
      { what: 'open 250 questions and replies', ms: openingTime, budget: 100 },
      ...(await measureReply(page)),
      await measureTyping(page),
      await measureMentionSearch(page),
    ]
  } finally {
    await orvale.stopAndCleanUp()
  }
}

/** Measures the time from the click on a link until the messages have been drawn. */
async function measureOpening(page: Page, chatId: string): Promise<number> {
  return page.evaluate<number>(`(async () => {
    const nextFrame = () => new Promise(requestAnimationFrame)
    location.hash = '#/home'
    await new Promise((resolve) => setTimeout(resolve, 1000))
    const start = performance.now()
    location.hash = '#/reflect?id=${chatId}'
    while (!document.querySelector('[data-message-id]')) await nextFrame()
    await new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = resolve // called after this frame has been drawn
      port2.postMessage(0)
    })
    return performance.now() - start
  })()`)
}

/**
 * Measures the slowest frame while the AI writes a reply, and the slowest one when the finished reply is shown. The
 * reply has 1,500 words and 60 sources.
 */
async function measureReply(page: Page): Promise<Measurement[]> {
  await disturbAiService({ kind: 'reply', holding: '"role":"tool"', content: createReply(), pieceMs: 40, times: 1 })
  await sendMessage(page, 'And the lake?')
  const [whileWriting, whenShown] = await page.evaluate<[number, number]>(MEASURE_FRAMES_OF_REPLY)
  return [
    { what: 'slowest frame while a reply is written', ms: whileWriting, budget: 33 },
    { what: 'slowest frame when its 1,500 words appear', ms: whenShown, budget: 50 },
  ]
}

/**
 * Runs in the page. Returns the duration of the slowest frame while the reply is being written, and of the slowest
 * frame when the finished reply appears.
 */
const MEASURE_FRAMES_OF_REPLY = `(async () => {
  const nextFrame = () => new Promise(requestAnimationFrame)
  const measureSlowestFrame = async (shouldContinue) => {
    const times = [await nextFrame()]
    while (shouldContinue(times.length)) times.push(await nextFrame())
    const durations = times.slice(1).map((time, index) => time - times[index])
    return Math.floor(Math.max(...durations))
  }
  const isReplyShown = () => document.querySelector('[data-message-id]:last-of-type a, [aria-label="Send message"]')
  const isFinished = () => document.querySelector('[aria-label="Send message"]')

  await new Promise((resolve) => setTimeout(resolve, 1000))
  const whileWriting = await measureSlowestFrame((frames) => frames < 60)
  // Measure a few frames at a time until the reply is finished, and keep only the result of the last ones.
  let slowestJustBeforeEnd = 0
  while (!isFinished()) {
    slowestJustBeforeEnd = await measureSlowestFrame((frames) => frames < 20 && !isReplyShown())
  }
  const slowestAfterEnd = await measureSlowestFrame((frames) => frames < 30)
  return [whileWriting, Math.max(slowestJustBeforeEnd, slowestAfterEnd)]
})()`

function createReply(): string {
  const link = (index: number) => `[the evening ${index}](citation:S${(index % 20) + 1})`
  const paragraphs = Array.from({ length: 30 }, (_, index) => {
    return `${'word '.repeat(50)}${link(2 * index)}, ${link(2 * index + 1)}`
  })
  return paragraphs.join('\n\n')
}

async function sendMessage(page: Page, text: string): Promise<void> {
  // Don't look for the text field by its label. The browser would first have to lay out all messages.
  await page.evaluate(`document.querySelector('form .bn-editor').focus()`)
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}

/** Measures the processor time for a letter that is typed after a long text. */
async function measureTyping(page: Page): Promise<Measurement> {
  await page.evaluate(`document.querySelector('form .bn-editor').focus()`)
  await page.keyboard.insertText('word '.repeat(2000))
  const readTime = await createProcessorTimer(page)
  const letters = 40
  const start = await readTime()
  for (let letter = 0; letter < letters; letter++) await page.keyboard.press('a')
  const timePerLetter = ((await readTime()) - start) / letters
  await clearText(page)
  return { what: 'type a letter after 2,000 words', ms: timePerLetter, budget: 16 }
}

/** Measures how long it takes until the list of mentions opens after "@" and two letters. */
async function measureMentionSearch(page: Page): Promise<Measurement> {
  const times: number[] = []
  for (const [firstLetter, secondLetter] of ['la', 'to', 'mo', 'fe', 'jo']) {
    await page.keyboard.type(`@${firstLetter}`)
    times.push(
      await page.evaluate<number>(`(async () => {
        const start = performance.now()
        document.execCommand('insertText', false, '${secondLetter}')
        while (!document.querySelector('[role=listbox] [role=option]')) await new Promise(requestAnimationFrame)
        return performance.now() - start
      })()`),
    )
    await page.keyboard.press('Escape')
    await clearText(page)
  }
  return { what: 'type "@" and two letters, until the list opens', ms: median(times), budget: 100 }
}

async function clearText(page: Page): Promise<void> {
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Delete')
}
