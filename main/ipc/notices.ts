/** Sends notices from the main process to the windows. */

import { createLogger } from '#services/logging/logger.ts'
import type { NoticeChannel, Notices } from '#shared/bridge/contract.ts'

const log = createLogger('IPC:Notices')

/** The part of a window that is needed to send notices. Tests use simple objects instead of windows. */
interface NoticeTarget {
  readonly isDestroyed: boolean
  send(channel: string, ...args: unknown[]): void
}

const windows = new Set<NoticeTarget>()

/** Adds a window that gets the notices of `notifyWindows`. Returns a function that removes it. */
export function registerNoticeWindow(window: NoticeTarget): () => void {
  windows.add(window)
  return () => windows.delete(window)
}

export function notifyWindows<Channel extends NoticeChannel>(
  channel: Channel,
  ...payload: Parameters<Notices[Channel]>
): number {
  let notifiedCount = 0
  for (const window of windows) {
    if (window.isDestroyed) continue
    try {
      notifyWindow(window, channel, ...payload)
      notifiedCount++
    } catch (error) {
      log.debug('Failed to notify a window', { channel, error })
    }
  }
  return notifiedCount
}

export function notifyWindow<Channel extends NoticeChannel>(
  window: NoticeTarget,
  channel: Channel,
  ...payload: Parameters<Notices[Channel]>
): void {
  if (!window.isDestroyed) window.send(channel, ...payload)
}

type ChannelWithoutPayload = {
  [Channel in NoticeChannel]: Parameters<Notices[Channel]> extends [] ? Channel : never
}[NoticeChannel]

const scheduled = new Set<NoticeChannel>()

/** Sends a notice to all windows, but only once if this is called several times in the same turn of the event loop. */
export function notifyWindowsSoon(channel: ChannelWithoutPayload): void {
  if (scheduled.has(channel)) return
  scheduled.add(channel)
  queueMicrotask(() => {
    scheduled.delete(channel)
    notifyWindows(channel)
  })
}
