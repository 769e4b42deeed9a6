/*
 * Times how long it takes to import one large generated JPEG into a test journal and to read it
 * back, five times over, while a histogram records how long the event loop is held up.
 */
import { monitorEventLoopDelay } from 'node:perf_hooks'
import sharp from 'sharp'
import { addRow, openTestJournal } from '#dev/test-journal.ts'
import { importImageAttachment } from '#main/attachments/import.ts'
import { readImageAttachment } from '#main/attachments/reader.ts'
import { type Measurement, median } from './measurement.ts'

export async function measureImages(): Promise<Measurement[]> {
  const close = openTestJournal()
  try {
    const content = JSON.stringify([{ id: 'placeholder', type: 'image', props: { url: '' } }])
    const entryId = addRow('entries', { content })
    const file = { originalName: 'photo.jpg', declaredMimeType: 'image/jpeg', bytes: await createLargeImage() }

    // The image already exists at this point, so the work of encoding it doesn't count as a delay.
    const delay = monitorEventLoopDelay({ resolution: 1 })
    const importTimes: number[] = []
    const readTimes: number[] = []
    delay.enable()
    for (let run = 0; run < 5; run++) {
      const startedAt = performance.now()
      const { id } = await importImageAttachment({ entryId, blockId: 'placeholder', ...file })
      const importedAt = performance.now()
      await readImageAttachment(id)
      importTimes.push(importedAt - startedAt)
      readTimes.push(performance.now() - importedAt)
    }
    delay.disable()
    // The histogram holds nanoseconds: a `max` of 42,000,000 becomes 42 ms. It covers the imports
    // and the reads together.
    return [
      { what: 'import an image of 12 megapixels', ms: median(importTimes), budget: 1500 },
      { what: 'read the image', ms: median(readTimes), budget: 50 },
      { what: '  longest block of the main process', ms: delay.max / 1e6, budget: 50 },
    ]
  } finally {
    close()
  }
}

/** Creates an image with noise, so that it is as hard to compress as a real photo. */
function createLargeImage(): Promise<Buffer> {
  const noise = { type: 'gaussian', mean: 120, sigma: 40 } as const
  // 4000 × 3000 pixels make the 12 megapixels that the result names.
  const grain = sharp({ create: { width: 4000, height: 3000, channels: 3, background: 'teal', noise } })
  return grain.blur(1.2).jpeg({ quality: 92 }).toBuffer()
}
