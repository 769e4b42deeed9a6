import { beforeEach, expect, test, vi } from 'vitest'
import type { MessageBox, ShellWindow } from '#shell/shell.ts'

const app = vi.hoisted(() => ({
  window: null as unknown as FakeWindow,
  chosen: 0,
  boxes: [] as MessageBox[],
  steps: [] as string[],
  activeJobs: 0,
  stop: async () => {},
}))

interface FakeWindow extends ShellWindow {
  isEnabled: boolean
}

vi.mock('../desktop.ts', () => ({
  desktop: () => ({
    focusedWindow: null,
    windows: new Set([app.window]),
    dialogs: {
      messageBox: async (_window: unknown, box: MessageBox) => {
        app.boxes.push(box)
        return app.chosen
      },
    },
  }),
}))
vi.mock('./finalize.ts', () => ({ finalizeQuitAndExit: async () => app.steps.push('finalized') }))
vi.mock('../analysis/analysis-manager.ts', () => ({
  getAnalysisManager: () => ({
    getActiveJobCount: () => app.activeJobs,
    stop: () => app.stop(),
  }),
}))
vi.mock('../db/connection.ts', () => ({
  lockDatabase: () => {
    app.steps.push('database locked')
    throw new Error('busy')
  },
  getActiveUserId: () => null,
}))
vi.mock('../crypto/unlocked-key.ts', () => ({ clearDEK: () => app.steps.push('key wiped'), isUnlocked: () => false }))
vi.mock('../app-state/app-state.ts', () => ({ recomputeAppState: () => app.steps.push('app state updated') }))

/**
 * Returns a fake window. `saved` is the response of its page to the request to save. Without it, the page never
 * responds.
 */
function createFakeWindow(saved?: boolean): FakeWindow {
  const window = {
    isDestroyed: false,
    hasPage: true,
    isLoading: false,
    isVisible: true,
    isEnabled: true,
    on: () => window,
    off: () => window,
    setEnabled: (enabled: boolean) => {
      window.isEnabled = enabled
    },
    setState: async (state: string) => {
      app.steps.push(state)
    },
    send: (channel: string, request: string) => {
      if (channel !== 'app:save-pending-edits') return
      messages.receiveMessage('app:pending-edits-saved', ['an earlier request', true])
      if (saved !== undefined) messages.receiveMessage('app:pending-edits-saved', [request, saved])
    },
  } as unknown as FakeWindow
  return window
}

let shutdown: typeof import('./coordinator.ts')
let messages: typeof import('../ipc/messages.ts')

beforeEach(async () => {
  vi.useRealTimers()
  vi.resetModules()
  Object.assign(app, { window: createFakeWindow(true), chosen: 0, boxes: [], steps: [], activeJobs: 0 })
  messages = await import('../ipc/messages.ts')
  shutdown = await import('./coordinator.ts')
})

test.each([
  ['everything is saved', {}],
  ['there is no page that could have changes', { hasPage: false, send: () => {} }],
])('quits once %s', async (_case, state) => {
  Object.assign(app.window, state)
  await shutdown.requestShutdown('quit')
  expect(app.steps).toEqual(['finalized'])
  expect(app.window.isEnabled).toBe(false)
})

test.each([
  ['can not save', false],
  ['does not respond within five seconds', undefined],
])('stays open and usable when the page %s', async (_case, saved) => {
  vi.useFakeTimers()
  app.window = createFakeWindow(saved)
  const request = shutdown.requestShutdown('quit')
  expect(shutdown.requestShutdown('hide_and_lock')).toBe(request)
  await vi.advanceTimersByTimeAsync(5000)
  await request
  expect(app.steps).toEqual([])
  expect(app.window.isEnabled).toBe(true)
  expect(shutdown.isQuitAuthorized()).toBe(false)
})

test('a second signal during the save is ignored, but a signal after a failed save ends the program', async () => {
  app.window = createFakeWindow(false)
  shutdown.quitOnSignal()
  shutdown.quitOnSignal()
  await shutdown.waitForActiveRequest()
  expect(app.steps).toEqual([])
  shutdown.quitOnSignal()
  await vi.waitFor(() => expect(app.steps).toEqual(['finalized']))
})

test('warns if work is running, and does nothing if the user cancels', async () => {
  app.activeJobs = 1
  await shutdown.requestShutdown('quit')
  expect(app.boxes).toMatchObject([
    {
      message: 'Quit Orvale?',
      detail: 'Orvale is still analyzing entries. Quitting will interrupt this work.',
      buttons: ['Cancel', 'Quit'],
    },
  ])
  expect(app.steps).toEqual([])
  expect(app.window.isEnabled).toBe(true)
})

test.each([
  ['fails to', () => Promise.reject(new Error('stuck'))],
  ['does not', () => new Promise<void>(() => {})],
])('wipes the key even if a manager %s stop and the database can not be closed', async (_case, stop) => {
  vi.useFakeTimers()
  app.stop = stop
  const request = shutdown.requestShutdown('hide_and_lock')
  await vi.advanceTimersByTimeAsync(10_000)
  await request
  expect(app.steps).toEqual(['database locked', 'key wiped', 'app state updated', 'minimized'])
  expect(app.window.isEnabled).toBe(true)
})
