/** Passes messages from the windows to listeners in the main process. The windows get no response. */

import { createLogger } from '#services/logging/logger.ts'
import type { MessageChannel, Messages } from '#shared/bridge/contract.ts'

const log = createLogger('IPC:Messages')

type AnyListener = (...args: unknown[]) => void

const listeners = new Map<string, Set<AnyListener>>()

/**
 * Adds a listener. Returns a function that removes it. The listener must check its arguments, since a page sent them.
 */
export function onWindowMessage<Channel extends MessageChannel>(
  channel: Channel,
  listener: Messages[Channel],
): () => void {
  // Wrap the listener, so that the same function can be added several times.
  const addedListener: AnyListener = (...args) => (listener as AnyListener)(...args)
  const channelListeners = listeners.get(channel) ?? new Set()
  listeners.set(channel, channelListeners.add(addedListener))
  return () => channelListeners.delete(addedListener)
}

/** Called for every one-way message from a page. Calls the listeners of the message's channel. */
export function receiveMessage(channel: string, args: unknown[]): void {
  const channelListeners = [...(listeners.get(channel) ?? [])]
  for (const listener of channelListeners) {
    try {
      listener(...args)
    } catch (error) {
      // Only log the error, because a page must not be able to crash the main process with a message.
      log.error('Window message failed', { channel, error })
    }
  }
}
