import { setTimeout as sleep } from 'node:timers/promises'
import type { Cdp } from './cdp.ts'

export type WindowMode = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

/** Milliseconds to wait for the window manager, which may be slow or refuse the change. */
const TIMEOUT_MS = 1000

export async function readWindowMode(cdp: Cdp, targetId: string): Promise<WindowMode> {
  const { bounds } = await cdp.send<{ bounds: { windowState: WindowMode } }>('Browser.getWindowForTarget', { targetId })
  return bounds.windowState
}

/**
 * Changes the window's mode. Resolves when the mode has changed, or after a timeout if the window manager doesn't
 * change it.
 */
export async function changeWindowMode(cdp: Cdp, targetId: string, wanted: WindowMode): Promise<void> {
  const { windowId } = await cdp.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId })
  const changeAndWait = async (windowState: WindowMode, isDone: (current: WindowMode) => boolean) => {
    await cdp.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
    const deadline = Date.now() + TIMEOUT_MS
    while (!isDone(await readWindowMode(cdp, targetId)) && Date.now() < deadline) await sleep(20)
  }

  const before = await readWindowMode(cdp, targetId)
  if (before === wanted) return
  // The browser can only change the mode of a normal window. Make any other window normal first.
  if (before !== 'normal') await changeAndWait('normal', (current) => current !== before)
  if (wanted !== 'normal') await changeAndWait(wanted, (current) => current === wanted)
}
