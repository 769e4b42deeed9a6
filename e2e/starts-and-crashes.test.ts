/** Tests how the program starts and closes, and how it recovers from crashes. */

import { networkInterfaces } from 'node:os'
import { expect, test, vi } from 'vitest'
import type { AppStateSnapshot } from '#shared/app-state.ts'
import { setBackendSwitches, startApplicationForTests } from './application.ts'

const orvale = startApplicationForTests()

const getAppState = () => orvale.page.evaluate<AppStateSnapshot>('appState.getState()')
const expectUsableWindow = () => expect.poll(getAppState).toMatchObject({ appState: 'NO_USER' })

test('shows the first screen to a new user', async () => {
  await expect.poll(getAppState).toMatchObject({ appState: 'NO_USER', availabilityReason: 'ok' })
  await orvale.page.getByRole('heading').first().waitFor()
})

test('a second start passes its link to the running program, and exits', async () => {
  expect(await orvale.startSecondInstance()).toBe(0)
  expect(await orvale.startSecondInstance('--quiet', 'orvale://a')).toBe(0)
  // The link itself can't be checked here, because the page may have handled it already.
  expect(orvale.readLog()).not.toContain('Start failed')
  await expectUsableWindow()
})

test('the window stays open and usable if the page can not save', async () => {
  await orvale.page.evaluate(`{
    const stop = shellAPI.onSavePendingEdits(async () => {
      stop()
      throw new Error('disk full')
    })
  }`)
  await orvale.page.close({ runBeforeUnload: true })
  await vi.waitFor(() =>
    expect(orvale.readLog()).toContain('Shutdown cancelled because local edits could not be saved'),
  )
  await expectUsableWindow()
})

test.each([
  'http://accounts.google.com/',
  'https://someone@accounts.google.com/',
  'https://accounts.google.com.example.org/',
])('refuses to open %s in the browser', async (url) => {
  const refusal = await orvale.page.evaluate(`shellAPI.openExternal('${url}').catch((error) => error.message)`)
  expect(refusal).toBe('Untrusted URL blocked')
})

test('reloads the page after it has crashed', async () => {
  await orvale.crashPage()
  await expectUsableWindow()
})

test('opens a new window after the browser has crashed', async () => {
  const devtools = await orvale.page.context().newCDPSession(orvale.page)
  devtools.send('Browser.crash').catch(() => {})
  await vi.waitFor(() => expect(orvale.readLog()).toContain('The browser ended'))
  await orvale.connectToWindow()
  await expectUsableWindow()
})

test('starts normally after the program was killed', async () => {
  await orvale.kill()
  await orvale.start()
  await expectUsableWindow()
})

const hasNetwork = Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal))

test.runIf(hasNetwork)('says that the backend is unavailable if it responds with errors', async () => {
  await orvale.quit()
  await setBackendSwitches({ failWith: 503 })
  await orvale.start()
  await expect
    .poll(getAppState)
    .toMatchObject({ appState: 'BLOCKED_REQUIRES_SERVER', availabilityReason: 'supabase_unavailable' })
})
