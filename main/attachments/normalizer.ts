import type {
  FromAttachmentWorker,
  NormalizedImage,
  NormalizeImageJob,
  ToAttachmentWorker,
} from '#services/attachments/worker-messages.ts'
import { loggerConfig } from '#services/logging/config.ts'
import { createLogger } from '#services/logging/logger.ts'
import { startWorker, type WorkerProcess } from '#shell/workers.ts'
import { getDEKHex } from '../crypto/unlocked-key.ts'

const log = createLogger('AttachmentNormalizer')

const NORMALIZATION_TIMEOUT_MS = 60_000

/**
 * Checks, shrinks and encrypts an image in a worker process. The image is sent to the worker before this function
 * returns its promise, so the caller may wipe the source at once.
 */
export function normalizeAndEncryptImage(image: Omit<NormalizeImageJob, 'encryptionKey'>): Promise<NormalizedImage> {
  const job: NormalizeImageJob = { ...image, encryptionKey: getDEKHex() }
  const worker = startWorker<ToAttachmentWorker, FromAttachmentWorker>('workers/attachments/index', {
    name: 'attachment-worker',
    env: { LOG_LEVEL: loggerConfig.getConsoleLogLevel(), LOG_COLORS: String(loggerConfig.getColorsEnabled()) },
  })
  const result = waitForResult(worker)
  worker.postMessage({ type: 'normalize', payload: job })
  return result
}

function waitForResult(worker: WorkerProcess<ToAttachmentWorker, FromAttachmentWorker>): Promise<NormalizedImage> {
  return new Promise((resolve, reject) => {
    const timeout = setTimeout(() => {
      worker.kill()
      reject(new Error('Image processing timed out'))
    }, NORMALIZATION_TIMEOUT_MS)
    let hasResult = false
    worker.onMessage((message) => {
      hasResult = true
      clearTimeout(timeout)
      if (message.type === 'result') resolve(message.payload)
      else reject(new Error(message.error || 'Image processing failed'))
    })
    worker.onExit((code) => {
      clearTimeout(timeout)
      if (!hasResult) log.warn('Attachment worker exited before returning a result', { code })
      reject(new Error('Image processing stopped unexpectedly')) // has no effect after a result
    })
  })
}
