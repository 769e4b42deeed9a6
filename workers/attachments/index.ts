/**
 * One process an image: it gets the file, answers once and ends. What a broken or hostile file does to the decoder stays
 * in here, and so does the memory that a large photo takes.
 */

import type {
  FromAttachmentWorker,
  NormalizeImageJob,
  ToAttachmentWorker,
} from '#services/attachments/worker-messages.ts'
import { openWorkerPort } from '#services/worker-port.ts'
import { errorText } from '#shared/error-text.ts'
import { normalizeAndEncryptAttachmentImage } from './normalize.ts'

const port = openWorkerPort<FromAttachmentWorker, ToAttachmentWorker>()
if (!port) throw new Error('The attachment worker needs the main process that starts it')

port.onMessage(({ type, payload }) => {
  if (type !== 'normalize') return
  void answerTo(payload).then((answer) => {
    port.postMessage(answer)
    port.exit(0)
  })
})

async function answerTo(job: NormalizeImageJob): Promise<FromAttachmentWorker> {
  try {
    return { type: 'result', payload: await normalizeAndEncryptAttachmentImage(job) }
  } catch (error) {
    return { type: 'error', error: errorText(error) }
  }
}
