import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import type { ShellWindow } from '#shell/shell.ts'
import { answerRequest } from '../ipc/requests.ts'
import { registerAppStateHandlers } from './app-state.ts'

const request = (channel: string, ...args: unknown[]) => answerRequest(channel, args, {} as ShellWindow)

beforeAll(() => {
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  registerAppStateHandlers()
})
afterEach(() => void vi.unstubAllEnvs())

test('the onboarding can be started, continued and completed', async () => {
  vi.stubEnv('HOME', mkdtempSync(join(tmpdir(), 'onboarding-')))
  const none = { success: false, error: 'No onboarding in progress' }
  expect(await request('onboarding:update-step', 'RECOVERY_KEY_SETUP')).toEqual(none)
  expect(await request('onboarding:start', 'u', 'u@example.org')).toEqual({ success: true })
  expect(await request('onboarding:update-step', 'RECOVERY_KEY_SETUP')).toEqual({ success: true })
  expect(await request('onboarding:get-step')).toBe('RECOVERY_KEY_SETUP')
  expect(await request('onboarding:get-user-info')).toEqual({ user_id: 'u', email: 'u@example.org' })
  expect(await request('onboarding:complete')).toEqual({ success: true })
  expect(await request('onboarding:get-step')).toBeNull()
})

test('an error while writing the file is returned', async () => {
  const home = join(mkdtempSync(join(tmpdir(), 'disk-')), 'home')
  writeFileSync(home, 'a file where the folder should be')
  vi.stubEnv('HOME', home)
  expect(await request('onboarding:start', 'u', 'e')).toMatchObject({
    success: false,
    error: expect.stringMatching(/ENOTDIR/),
  })
})

test('diagnostics describe the session without containing its token', async () => {
  const exp = Math.floor(Date.now() / 1000) + 600
  const token = `h.${btoa(JSON.stringify({ sub: 'u', exp }))}.secret`
  await request('app-state:set-session-valid', true, token)
  const diagnostics = await request('app-state:diagnostics')
  expect(diagnostics).toMatchObject({ session: { userId: 'u', hasAccessToken: true, tokenExpired: false } })
  expect(JSON.stringify(diagnostics)).not.toContain('secret')
})
