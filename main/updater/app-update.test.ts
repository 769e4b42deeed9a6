import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AppUpdateState } from '#shared/app-update.ts'
import type { DownloadedRelease, UpdateService } from '#shell/updater.ts'

const { messageBox, windows } = vi.hoisted(() => ({ messageBox: vi.fn(async () => 1), windows: new Set<object>() }))
vi.mock('../desktop.ts', () => ({ desktop: () => ({ windows, dialogs: { messageBox } }) }))

const folder = mkdtempSync(join(tmpdir(), 'updates-'))
const installer = join(folder, 'installer')
mkdirSync(folder, { recursive: true })
writeFileSync(installer, '')

/** Starts the updater of a packaged program. The update service offers the release `version`. */
async function startUpdater(version: string, service: Partial<UpdateService> = {}) {
  vi.resetModules()
  vi.stubEnv('HOME', folder)
  const release: DownloadedRelease = { version, files: [{ sha512: 'sum' }], downloadedFile: installer }
  const quitAndInstall = vi.fn()
  let reportError: (error: Error) => void = () => {}
  const updates = await import('./app-update.ts')
  const { registerNoticeWindow } = await import('../ipc/notices.ts')
  const publishedStates: AppUpdateState[] = []
  registerNoticeWindow({
    isDestroyed: false,
    send: (channel, state) => {
      if (channel === 'app-update:state-changed') publishedStates.push(state as AppUpdateState)
    },
  })
  const setup = updates.setupDesktopAutoUpdater({
    hasInternet: true,
    runningVersion: '1.4.2',
    platform: 'win32',
    isPackaged: true,
    createService: () => ({
      check: async () => release,
      download: async () => release,
      quitAndInstall,
      onError: (listener) => {
        reportError = listener
      },
      ...service,
    }),
  })
  const getStates = () => publishedStates.map(({ status, error }) => (error ? `${status}!` : status))
  return { updates, setup, getStates, quitAndInstall, reportFailure: () => reportError(new Error('disk full')) }
}

beforeEach(() => {
  messageBox.mockClear()
  windows.clear()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

const nextTurn = () => new Promise((resolve) => setImmediate(resolve))

test('a new minor version is installed at once, and can be tried again after a failure', async () => {
  const { updates, setup, getStates, quitAndInstall, reportFailure } = await startUpdater('1.5.0')
  await setup
  expect(updates.hasMandatoryAppUpdate()).toBe(true)
  await vi.waitFor(() => expect(quitAndInstall).toHaveBeenCalledWith({ silent: false, relaunch: true }))
  reportFailure()
  expect(getStates()).toEqual(['available', 'downloading', 'ready', 'installing', 'ready!'])
  expect(updates.isUpdateInstallInProgress()).toBe(false)
  expect(updates.retryMandatoryUpdate()).toBe(true)
})

test('a new patch version waits for the user, or is installed silently at the next start', async () => {
  const first = await startUpdater('1.4.3')
  await first.setup
  await vi.waitFor(() => expect(first.updates.isOptionalUpdateReady()).toBe(true))
  expect(first.updates.retryMandatoryUpdate()).toBe(false)
  expect(first.quitAndInstall).not.toHaveBeenCalled()

  const second = await startUpdater('1.4.3')
  await second.setup
  await nextTurn()
  expect(second.quitAndInstall).toHaveBeenCalledWith({ silent: true, relaunch: true })

  // The record of the staged update was deleted before the installation. So if the installation fails, it isn't
  // repeated at each start.
  const third = await startUpdater('1.4.3')
  await third.setup
  await nextTurn()
  expect(third.quitAndInstall).not.toHaveBeenCalled()
  expect(third.updates.requestUpdateInstallation()).toBe(true)
  expect(third.updates.requestUpdateInstallation()).toBe(false)
  await vi.waitFor(() => expect(third.quitAndInstall).toHaveBeenCalledWith({ silent: false, relaunch: true }))
  expect(messageBox).toHaveBeenCalledTimes(1)
})

test.each([
  ['1.4.4', 'is installed once the page has saved what is being typed', true],
  ['1.4.5', 'is not installed if the page can not save', false],
])('update %s %s', async (version, _case, saved) => {
  const { updates, setup, quitAndInstall } = await startUpdater(version)
  const { receiveMessage } = await import('../ipc/messages.ts')
  const send = (_channel: string, request: string) => receiveMessage('app:pending-edits-saved', [request, saved])
  windows.add({ hasPage: true, on: () => {}, off: () => {}, send })
  await setup
  await vi.waitFor(() => expect(updates.requestUpdateInstallation()).toBe(true))
  await nextTurn()
  await nextTurn()
  expect(quitAndInstall).toHaveBeenCalledTimes(saved ? 1 : 0)
})

test('a mandatory release that is found late does not close a journal that is already open', async () => {
  vi.useFakeTimers()
  let finishCheck = (_release: DownloadedRelease) => {}
  const { updates, setup } = await startUpdater('2.0.0', {
    check: () =>
      new Promise((resolve) => {
        finishCheck = resolve
      }),
  })
  await vi.advanceTimersByTimeAsync(15_000)
  await setup
  finishCheck({ version: '2.0.0', files: [], downloadedFile: installer })
  await vi.advanceTimersByTimeAsync(0)
  expect(updates.hasMandatoryAppUpdate()).toBe(false)
  expect(updates.isOptionalUpdateReady()).toBe(true)
})

test('after a failed download, the page shows an error and the user can try again', async () => {
  const { setup, getStates, updates } = await startUpdater('1.5.0', {
    download: () => Promise.reject(new Error('offline')),
  })
  await setup
  await vi.waitFor(() => expect(getStates()).toEqual(['available', 'downloading', 'available!']))
  expect(updates.getAppUpdateState().error).toBe(
    'The update could not be downloaded. Check your connection and try again.',
  )
  expect(updates.retryMandatoryUpdate()).toBe(true)
})
