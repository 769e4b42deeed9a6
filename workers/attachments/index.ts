/**
 * The worker process that prepares one image for the journal, and then exits. So a damaged or malicious file can't
 * crash the main process, and no memory stays in use after the work.
 */

import type {
  FromAttachmentWorker,
  NormalizeImageJob,
  ToAttachmentWorker,
} from '#services/attachments/worker-messages.ts'
import { openWorkerPort } from '#services/worker-port.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { normalizeAndEncryptAttachmentImage } from './normalize.ts'

const port = openWorkerPort<FromAttachmentWorker, ToAttachmentWorker>()
if (!port) throw new Error('The attachment worker needs the main process that starts it')

port.onMessage(({ type, payload }) => {
  if (type !== 'normalize') return
  void prepareImage(payload).then((message) => {
    port.postMessage(message)
    port.exit(0)
  })
})

async function prepareImage(job: NormalizeImageJob): Promise<FromAttachmentWorker> {
  try {
    return { type: 'result', payload: await normalizeAndEncryptAttachmentImage(job) }
  } catch (error) {
    return { type: 'error', error: getErrorMessage(error) }
  }
}
