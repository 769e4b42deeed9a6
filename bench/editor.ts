import { startBuiltPage } from '#dev/built-page.ts'
import { type Figure, median } from './figures.ts'

const SENTENCE = 'From the ridge the valley was full of mist to the brim, like a bath somebody forgot. '
const WORDS = SENTENCE.trim().split(' ').length

/** A paragraph of about fifty words for each three sentences, with the images spread over the day. */
function makeDay(words: number, images: number) {
  const count = Math.round(words / WORDS / 3)
  const paragraphs = Array.from({ length: count }, () => ({ type: 'paragraph', content: SENTENCE.repeat(3) }))
  return paragraphs.flatMap((paragraph, index) =>
    images > 0 && index % Math.ceil(count / images) === 0
      ? [paragraph, { type: 'image', props: { name: `${index}.jpg`, url: `orvale-attachment:${crypto.randomUUID()}` } }]
      : [paragraph],
  )
}

/** Times run until the browser has painted, and are taken in the page, where they are felt. */
export async function figures(): Promise<Figure[]> {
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

    const open = (day: object[]) =>
      page.evaluate<number>(`(async () => {
        await painted()
        const start = performance.now()
        journalEditor.show(${JSON.stringify(day)})
        while (!document.querySelector('.bn-block-outer')?.textContent) await painted()
        return (await painted()) - start
      })()`)

    await open(makeDay(1000, 2))
    const opened: number[] = []
    for (let run = 0; run < 5; run++) opened.push(await open(makeDay(1000, 2)))

    await open(makeDay(10_000, 20))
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
      { what: 'a day of 1,000 words opens', ms: median(opened), budget: 100 },
      { what: 'a letter in 10,000 words with 20 images', ms: median(keystrokes), budget: 16 },
      { what: 'the slowest of 60 letters', ms: Math.max(...keystrokes), budget: 32 },
    ]
  } finally {
    await close()
  }
}
