import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import type { ShellWindow } from '#shell/shell.ts'
import { answerRequest } from '../ipc/requests.ts'
import { registerAppStateHandlers } from './app-state.ts'

const ask = (channel: string, ...args: unknown[]) => answerRequest(channel, args, {} as ShellWindow)

beforeAll(() => {
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  registerAppStateHandlers()
})
afterEach(() => void vi.unstubAllEnvs())

test('a window goes through onboarding', async () => {
  vi.stubEnv('HOME', mkdtempSync(join(tmpdir(), 'onboarding-')))
  const none = { success: false, error: 'No onboarding in progress' }
  expect(await ask('onboarding:update-step', 'RECOVERY_KEY_SETUP')).toEqual(none)
  expect(await ask('onboarding:start', 'u', 'u@example.org')).toEqual({ success: true })
  expect(await ask('onboarding:update-step', 'RECOVERY_KEY_SETUP')).toEqual({ success: true })
  expect(await ask('onboarding:get-step')).toBe('RECOVERY_KEY_SETUP')
  expect(await ask('onboarding:get-user-info')).toEqual({ user_id: 'u', email: 'u@example.org' })
  expect(await ask('onboarding:complete')).toEqual({ success: true })
  expect(await ask('onboarding:get-step')).toBeNull()
})

test('a disk that takes no file is reported, not hidden', async () => {
  const home = join(mkdtempSync(join(tmpdir(), 'disk-')), 'home')
  writeFileSync(home, 'a file where the folder should be')
  vi.stubEnv('HOME', home)
  expect(await ask('onboarding:start', 'u', 'e')).toMatchObject({
    success: false,
    error: expect.stringMatching(/ENOTDIR/),
  })
})

test('diagnostics tell of the session, but not its token', async () => {
  const exp = Math.floor(Date.now() / 1000) + 600
  const token = `h.${btoa(JSON.stringify({ sub: 'u', exp }))}.secret`
  await ask('app-state:set-session-valid', true, token)
  const diagnostics = await ask('app-state:diagnostics')
  expect(diagnostics).toMatchObject({ session: { userId: 'u', hasAccessToken: true, tokenExpired: false } })
  expect(JSON.stringify(diagnostics)).not.toContain('secret')
})
