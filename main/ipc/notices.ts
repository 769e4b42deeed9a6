/** What the main process tells the windows without being asked. */

import { createLogger } from '#services/logging/logger.ts'
import type { NoticeChannel, Notices } from '#shared/bridge/contract.ts'

const log = createLogger('IPC:Notices')

/** Anything that can carry a notice to a page. */
interface NoticeTarget {
  readonly isDestroyed: boolean
  send(channel: string, ...args: unknown[]): void
}

const windows = new Set<NoticeTarget>()

/** Every open window is registered, so that it hears what concerns all of them. */
export function registerNoticeWindow(window: NoticeTarget): () => void {
  windows.add(window)
  return () => windows.delete(window)
}

/** Answers how many windows it went to. One that fails keeps the notice from none of the others. */
export function notifyWindows<Channel extends NoticeChannel>(
  channel: Channel,
  ...payload: Parameters<Notices[Channel]>
): number {
  let reached = 0
  for (const window of windows) {
    if (window.isDestroyed) continue
    try {
      notifyWindow(window, channel, ...payload)
      reached++
    } catch (error) {
      log.debug('Failed to notify a window', { channel, error })
    }
  }
  return reached
}

/** For what concerns one window only. */
export function notifyWindow<Channel extends NoticeChannel>(
  window: NoticeTarget,
  channel: Channel,
  ...payload: Parameters<Notices[Channel]>
): void {
  if (!window.isDestroyed) window.send(channel, ...payload)
}

type BareNoticeChannel = {
  [Channel in NoticeChannel]: Parameters<Notices[Channel]> extends [] ? Channel : never
}[NoticeChannel]

const scheduled = new Set<NoticeChannel>()

/** However often it is called in one pass of the event loop, the windows hear it once, at the end of that pass. */
export function notifyWindowsSoon(channel: BareNoticeChannel): void {
  if (scheduled.has(channel)) return
  scheduled.add(channel)
  queueMicrotask(() => {
    scheduled.delete(channel)
    notifyWindows(channel)
  })
}
