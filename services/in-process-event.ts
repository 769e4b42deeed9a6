import { createLogger } from './logging/logger.ts'

const log = createLogger('InProcessEvent')

/** One listener's failure is logged and keeps the event from none of the others. */
export function createEvent<Payload>(name: string) {
  const listeners = new Set<{ hear: (payload: Payload) => void }>()
  return {
    /** Answers a function that removes exactly this registration. */
    on(hear: (payload: Payload) => void): () => void {
      const registration = { hear }
      listeners.add(registration)
      return () => void listeners.delete(registration)
    },
    /** Everyone has heard it when this returns, in the order of registration. */
    emit(payload: Payload): void {
      for (const { hear } of [...listeners]) {
        try {
          hear(payload)
        } catch (error) {
          log.error('Listener failed', { event: name, error })
        }
      }
    },
  }
}
