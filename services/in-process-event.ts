import { createLogger } from './logging/logger.ts'

const log = createLogger('InProcessEvent')

/** Creates an event for listeners in the same process. An error of a listener is logged, and the others still run. */
export function createEvent<Payload>(name: string) {
  const registrations = new Set<{ listener: (payload: Payload) => void }>()
  return {
    /** Adds a listener. Returns a function that removes it. A function that was added twice is called twice. */
    on(listener: (payload: Payload) => void): () => void {
      const registration = { listener }
      registrations.add(registration)
      return () => void registrations.delete(registration)
    },
    /** Calls all listeners in the order in which they were added, and then returns. */
    emit(payload: Payload): void {
      for (const { listener } of [...registrations]) {
        try {
          listener(payload)
        } catch (error) {
          log.error('Listener failed', { event: name, error })
        }
      }
    },
  }
}
