import type {
  FromAttachmentWorker,
  NormalizedImage,
  NormalizeImageJob,
  ToAttachmentWorker,
} from '#services/attachments/worker-messages.ts'
import { loggerConfig } from '#services/logging/config.ts'
import { createLogger } from '#services/logging/logger.ts'
import { startWorker } from '#shell/workers.ts'
import { getDEKHex } from '../crypto/unlocked-key.ts'

const log = createLogger('AttachmentNormalizer')

const NORMALIZATION_TIMEOUT_MS = 60_000

/** Has a process of its own check, bound and encrypt one image. The source has been handed over when this returns. */
export function normalizeAndEncryptImage(image: Omit<NormalizeImageJob, 'encryptionKey'>): Promise<NormalizedImage> {
  const job: NormalizeImageJob = { ...image, encryptionKey: getDEKHex() }
  const worker = startWorker<ToAttachmentWorker, FromAttachmentWorker>('workers/attachments/index', {
    name: 'attachment-worker',
    env: { LOG_LEVEL: loggerConfig.getConsoleLogLevel(), LOG_COLORS: String(loggerConfig.getColorsEnabled()) },
  })
  const answer = new Promise<NormalizedImage>((resolve, reject) => {
    const timeout = setTimeout(() => {
      worker.kill()
      reject(new Error('Image processing timed out'))
    }, NORMALIZATION_TIMEOUT_MS)
    let answered = false
    worker.onMessage((message) => {
      answered = true
      clearTimeout(timeout)
      if (message.type === 'result') resolve(message.payload)
      else reject(new Error(message.error || 'Image processing failed'))
    })
    worker.onExit((code) => {
      clearTimeout(timeout)
      if (!answered) log.warn('Attachment worker exited before returning a result', { code })
      reject(new Error('Image processing stopped unexpectedly'))
    })
  })
  worker.postMessage({ type: 'normalize', payload: job })
  return answer
}
