import type { Page } from 'playwright-core'
import { startBuiltPage } from '#dev/built-page.ts'
import { type Measurement, median, medianOfRuns } from './measurement.ts'
import { WAIT_FOR_DRAWN_FRAME } from './page-timing.ts'

const SENTENCE = 'From the ridge the valley was full of mist to the brim, like a bath somebody forgot. '
const WORDS_PER_SENTENCE = SENTENCE.trim().split(' ').length

/** Returns the blocks of a long entry: paragraphs of about fifty words, with images between them. */
function createEntry(wordCount: number, imageCount: number): object[] {
  const paragraphCount = Math.round(wordCount / WORDS_PER_SENTENCE / 3)
  const paragraphsPerImage = Math.ceil(paragraphCount / imageCount)
  const blocks: object[] = []
  for (let index = 0; index < paragraphCount; index++) {
    blocks.push({ type: 'paragraph', content: SENTENCE.repeat(3) })
    if (index % paragraphsPerImage === 0) blocks.push(createImageBlock(`${index}.jpg`))
  }
  return blocks
}

function createImageBlock(name: string) {
  return { type: 'image', props: { name, url: `orvale-attachment:${crypto.randomUUID()}` } }
}

/** Measures the speed of the editor in the page. Each measurement ends when the browser has drawn the result. */
export async function measureEditor(): Promise<Measurement[]> {
  const { open, close } = await startBuiltPage('testing/editor.html')
  try {
    const page = await open()
    await page.locator('.bn-editor').waitFor()
    await page.evaluate(`globalThis.waitForDrawnFrame = ${WAIT_FOR_DRAWN_FRAME}`)

    await measureShowingEntry(page, createEntry(1000, 2)) // not counted: the first time is slower
    const openingTime = await medianOfRuns(5, () => measureShowingEntry(page, createEntry(1000, 2)))
    await measureShowingEntry(page, createEntry(10_000, 20))
    const keystrokeTimes = await measureTypingLetters(page, 60)
    return [
      { what: 'open a day with 1,000 words', ms: openingTime, budget: 100 },
      { what: 'type a letter in 10,000 words with 20 images', ms: median(keystrokeTimes), budget: 16 },
      { what: '  the slowest of 60 letters', ms: Math.max(...keystrokeTimes), budget: 32 },
    ]
  } finally {
    await close()
  }
}

function measureShowingEntry(page: Page, blocks: object[]): Promise<number> {
  return page.evaluate<number>(`(async () => {
    await waitForDrawnFrame()
    const start = performance.now()
    journalEditor.show(${JSON.stringify(blocks)})
    while (!document.querySelector('.bn-block-outer')?.textContent) await waitForDrawnFrame()
    return (await waitForDrawnFrame()) - start
  })()`)
}

/** Types letters in the middle of the entry. Returns how long each of them takes until it is drawn. */
async function measureTypingLetters(page: Page, count: number): Promise<number[]> {
  await page.waitForTimeout(1000)
  await page.locator('.bn-inline-content').nth(100).click()
  await page.evaluate(`{
    globalThis.keystrokeTimes = []
    document.addEventListener('keydown', async () => {
      const start = performance.now()
      keystrokeTimes.push((await waitForDrawnFrame()) - start)
    }, true)
  }`)
  for (let letter = 0; letter < count; letter++) {
    await page.keyboard.press('abcde '[letter % 6] as string)
    await page.waitForTimeout(30)
  }
  return page.evaluate<number[]>('keystrokeTimes')
}
