/** The program's life: how it opens, that there is one of it, what closing it means, and that it survives accidents. */

import { networkInterfaces } from 'node:os'
import { expect, test, vi } from 'vitest'
import type { AppStateSnapshot } from '#shared/app-state.ts'
import { turnBackendSwitch, useApplication } from './application.ts'

const orvale = useApplication()

const appState = () => orvale.page.evaluate<AppStateSnapshot>('appState.getState()')
/**
 * No test here creates a journal, so a working page comes back to 'NO_USER' after each accident.
 */
const isUsable = () => expect.poll(appState).toMatchObject({ appState: 'NO_USER' })

test('a new user finds the way in', async () => {
  await expect.poll(appState).toMatchObject({ appState: 'NO_USER', availabilityReason: 'ok' })
  await orvale.page.getByRole('heading').first().waitFor()
})

test('a second start ends at once, and hands its link to the open window', async () => {
  expect(await orvale.startAgain()).toBe(0)
  expect(await orvale.startAgain('--quiet', 'orvale://a')).toBe(0)
  // The page may have taken the link by itself already, since a notice tells it of one.
  expect(orvale.readLog()).not.toContain('Start failed')
  await isUsable()
})

test('a page that can not save keeps its window, usable', async () => {
  // The handler removes itself before it throws, so only this one attempt to close is held up and
  // later tests can quit.
  await orvale.page.evaluate(`{
    const stop = shellAPI.onSavePendingEdits(async () => {
      stop()
      throw new Error('disk full')
    })
  }`)
  // With runBeforeUnload Playwright does not wait for the page to close, so the log tells when the
  // attempt is over.
  await orvale.page.close({ runBeforeUnload: true })
  await vi.waitFor(() =>
    expect(orvale.readLog()).toContain('Shutdown cancelled because local edits could not be saved'),
  )
  await isUsable()
})

// Each address differs from a plain Google sign-in link in one way: no encryption, a user name
// before the host, or the known host as the mere beginning of another.
test.each([
  'http://accounts.google.com/',
  'https://someone@accounts.google.com/',
  'https://accounts.google.com.example.org/',
])('%s does not open in the browser', async (url) => {
  // The rejection becomes its message, so a link that did open could not give the expected text.
  const refusal = await orvale.page.evaluate(`shellAPI.openExternal('${url}').catch((error) => error.message)`)
  expect(refusal).toBe('Untrusted URL blocked')
})

test('the page dies, and comes back', async () => {
  await orvale.crashPage()
  await isUsable()
})

test('the browser dies, and the window comes back', async () => {
  const line = await orvale.page.context().newCDPSession(orvale.page)
  // A browser that crashes can not answer properly. The call is not awaited, and its failure is
  // swallowed so that it does not fail the run.
  line.send('Browser.crash').catch(() => {})
  await vi.waitFor(() => expect(orvale.readLog()).toContain('The browser ended'))
  // The old page went down with its browser, so the new window has to be found before its state
  // can be read.
  await orvale.findWindow()
  await isUsable()
})

test('the program is killed, and the next start works', async () => {
  await orvale.kill()
  await orvale.start()
  await isUsable()
})

/**
 * Loopback addresses are marked internal. One address that is not is enough to run the last test.
 */
const hasNetwork = Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal))

test.runIf(hasNetwork)('a backend that answers with errors is named as the reason', async () => {
  // Quits before the switch is turned, so that the next start meets the errors from its first
  // request. The switch stays on when the test ends.
  await orvale.quit()
  await turnBackendSwitch({ failWith: 503 })
  await orvale.start()
  await expect
    .poll(appState)
    .toMatchObject({ appState: 'BLOCKED_REQUIRES_SERVER', availabilityReason: 'supabase_unavailable' })
})
