import { setTimeout as sleep } from 'node:timers/promises'
import type { Cdp } from './cdp.ts'

export type Placement = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

/** The window manager may take its time, or refuse. */
const PATIENCE_MS = 1000

export async function readPlacement(cdp: Cdp, targetId: string): Promise<Placement> {
  const { bounds } = await cdp.send<{ bounds: { windowState: Placement } }>('Browser.getWindowForTarget', { targetId })
  return bounds.windowState
}

/** Resolves when the window has changed, or can't. */
export async function changePlacement(cdp: Cdp, targetId: string, wanted: Placement): Promise<void> {
  const { windowId } = await cdp.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId })
  const step = async (windowState: Placement, isDone: (now: Placement) => boolean) => {
    await cdp.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
    const end = Date.now() + PATIENCE_MS
    while (!isDone(await readPlacement(cdp, targetId)) && Date.now() < end) await sleep(20)
  }

  const before = await readPlacement(cdp, targetId)
  if (before === wanted) return
  // The browser turns only a normal window into another kind.
  if (before !== 'normal') await step('normal', (now) => now !== before)
  if (wanted !== 'normal') await step(wanted, (now) => now === wanted)
}
