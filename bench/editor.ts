import { startBuiltPage } from '#dev/built-page.ts'
import { type Measurement, median } from './measurement.ts'

const SENTENCE = 'From the ridge the valley was full of mist to the brim, like a bath somebody forgot. '
const WORDS = SENTENCE.trim().split(' ').length

/** Returns the blocks of a long entry: paragraphs of about fifty words, with images between them. */
function createEntry(words: number, images: number) {
  const count = Math.round(words / WORDS / 3)
  const paragraphs = Array.from({ length: count }, () => ({ type: 'paragraph', content: SENTENCE.repeat(3) }))
  return paragraphs.flatMap((paragraph, index) =>
    images > 0 && index % Math.ceil(count / images) === 0
      ? [paragraph, { type: 'image', props: { name: `${index}.jpg`, url: `orvale-attachment:${crypto.randomUUID()}` } }]
      : [paragraph],
  )
}

/** Measures the editor in the page. Each time ends when the browser has drawn the result. */
export async function measure(): Promise<Measurement[]> {
  const { open: openPage, close } = await startBuiltPage('testing/editor.html')
  try {
    const page = await openPage()
    await page.locator('.bn-editor').waitFor()
    await page.evaluate(`globalThis.painted = () => new Promise((resolve) => {
      requestAnimationFrame(() => {
        const { port1, port2 } = new MessageChannel()
        port1.onmessage = () => resolve(performance.now())
        port2.postMessage(null)
      })
    })`)

    const measureOpening = (day: object[]) =>
      page.evaluate<number>(`(async () => {
        await painted()
        const start = performance.now()
        journalEditor.show(${JSON.stringify(day)})
        while (!document.querySelector('.bn-block-outer')?.textContent) await painted()
        return (await painted()) - start
      })()`)

    await measureOpening(createEntry(1000, 2))
    const openingTimes: number[] = []
    for (let run = 0; run < 5; run++) openingTimes.push(await measureOpening(createEntry(1000, 2)))

    await measureOpening(createEntry(10_000, 20))
    await page.waitForTimeout(1000)
    await page.locator('.bn-inline-content').nth(100).click()
    await page.evaluate(`{
      globalThis.keystrokes = []
      document.addEventListener('keydown', async () => {
        const start = performance.now()
        keystrokes.push((await painted()) - start)
      }, true)
    }`)
    for (let letter = 0; letter < 60; letter++) {
      await page.keyboard.press('abcde '[letter % 6] as string)
      await page.waitForTimeout(30)
    }
    const keystrokes = await page.evaluate<number[]>('keystrokes')
    return [
      { what: 'open a day with 1,000 words', ms: median(openingTimes), budget: 100 },
      { what: 'type a letter in 10,000 words with 20 images', ms: median(keystrokes), budget: 16 },
      { what: '  the slowest of 60 letters', ms: Math.max(...keystrokes), budget: 32 },
    ]
  } finally {
    await close()
  }
}
