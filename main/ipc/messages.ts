/** One-way messages of the windows. They get no answer. */

import { createLogger } from '#services/logging/logger.ts'
import type { MessageChannel, Messages } from '#shared/bridge/contract.ts'

const log = createLogger('IPC:Messages')

type AnyListener = (...args: unknown[]) => void

const listeners = new Map<string, Set<AnyListener>>()

/** Answers a function that removes exactly this registration. The arguments come from a page: check them. */
export function onWindowMessage<Channel extends MessageChannel>(
  channel: Channel,
  listener: Messages[Channel],
): () => void {
  const registration: AnyListener = (...args) => (listener as AnyListener)(...args)
  const registrations = listeners.get(channel) ?? new Set()
  listeners.set(channel, registrations.add(registration))
  return () => registrations.delete(registration)
}

/** The shell calls this for every one-way message of a page. */
export function receiveMessage(channel: string, args: unknown[]): void {
  for (const listener of [...(listeners.get(channel) ?? [])]) {
    try {
      listener(...args)
    } catch (error) {
      // Nobody waits for an answer, and a page must not be able to end this process.
      log.error('Window message failed', { channel, error })
    }
  }
}
