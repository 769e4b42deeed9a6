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
vi.mock('../app-state/app-state.ts', () => ({ recomputeAppState: () => app.steps.push('told everyone') }))

/** `answer` is what the page says when it is asked to save; without one it never answers. */
function openWindow(answer?: boolean): FakeWindow {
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
      if (answer !== undefined) messages.receiveMessage('app:pending-edits-saved', [request, answer])
    },
  } as unknown as FakeWindow
  return window
}

let shutdown: typeof import('./coordinator.ts')
let messages: typeof import('../ipc/messages.ts')

beforeEach(async () => {
  vi.useRealTimers()
  vi.resetModules()
  Object.assign(app, { window: openWindow(true), chosen: 0, boxes: [], steps: [], activeJobs: 0 })
  messages = await import('../ipc/messages.ts')
  shutdown = await import('./coordinator.ts')
})

test.each([
  ['everything is saved', {}],
  ['there is no page that could answer', { hasPage: false, send: () => {} }],
])('quits once %s', async (_case, state) => {
  Object.assign(app.window, state)
  await shutdown.requestShutdown('quit')
  expect(app.steps).toEqual(['finalized'])
  expect(app.window.isEnabled).toBe(false)
})

test.each([
  ['can not save', false],
  ['does not answer within five seconds', undefined],
])('stays open and usable when the page %s', async (_case, answer) => {
  vi.useFakeTimers()
  app.window = openWindow(answer)
  const request = shutdown.requestShutdown('quit')
  expect(shutdown.requestShutdown('hide_and_lock')).toBe(request)
  await vi.advanceTimersByTimeAsync(5000)
  await request
  expect(app.steps).toEqual([])
  expect(app.window.isEnabled).toBe(true)
  expect(shutdown.isQuitAuthorized()).toBe(false)
})

test('a signal that arrives twice waits for the save, and one after a refusal ends the program', async () => {
  app.window = openWindow(false)
  shutdown.quitOnSignal()
  shutdown.quitOnSignal()
  await shutdown.shutdownSettled()
  expect(app.steps).toEqual([])
  shutdown.quitOnSignal()
  await vi.waitFor(() => expect(app.steps).toEqual(['finalized']))
})

test('warns of running work, and does nothing when the user cancels', async () => {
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
])('wipes the key though a manager %s stop and the database does not close', async (_case, stop) => {
  vi.useFakeTimers()
  app.stop = stop
  const request = shutdown.requestShutdown('hide_and_lock')
  await vi.advanceTimersByTimeAsync(10_000)
  await request
  expect(app.steps).toEqual(['database locked', 'key wiped', 'told everyone', 'minimized'])
  expect(app.window.isEnabled).toBe(true)
})
