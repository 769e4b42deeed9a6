// @vitest-environment happy-dom
import { QueryClientProvider } from '@tanstack/react-query'
import { createRoot } from 'react-dom/client'
import { beforeEach, expect, test, vi } from 'vitest'
import { NO_CONNECTION_MESSAGE } from '#shared/no-connection.ts'
import { createQueryClient } from '../../data/query-client.ts'
import { type FakeBackend, fakeUserId, installFakeBackend } from '../../testing/fake-backend.ts'
import { appStateSnapshot, type FakeAnswers, installFakeBridge } from '../../testing/fake-bridge.ts'
import { useSignIn, useSignOut } from './account-mutations.ts'
import { getBackendClient } from './backend-client.ts'

const ada = { email: 'ada@example.com', password: 'right password' }

let backend: FakeBackend
beforeEach(() => {
  localStorage.clear()
  backend = installFakeBackend()
})

async function renderHook<Result>(useHook: () => Result) {
  const queryClient = createQueryClient()
  queryClient.setQueryData(['day'], 'It rained.')
  let result: Result | undefined
  const HookUser = () => {
    result = useHook()
    return null
  }
  createRoot(document.createElement('div')).render(
    <QueryClientProvider client={queryClient}>
      <HookUser />
    </QueryClientProvider>,
  )
  await vi.waitFor(() => expect(result).toBeDefined())
  return { queryClient, result: result as Result }
}

test.each<[string, FakeAnswers, boolean, string | null, number]>([
  ['succeeds', {}, false, null, 1],
  ['fails without the backend, and deletes nothing', {}, true, NO_CONNECTION_MESSAGE, 0],
  [
    'fails if the data can not be deleted',
    { 'app-state:clear-all-data': () => ({ success: false, error: 'Disk is read-only' }) },
    false,
    'Disk is read-only',
    1,
  ],
])('signing out %s', async (_case, answers, isDown, error, deletions) => {
  await getBackendClient().signInWithPassword(ada)
  const bridge = installFakeBridge(answers)
  const { queryClient, result } = await renderHook(useSignOut)
  backend.isDown = isDown

  const failure = await result.mutateAsync().then(
    () => null,
    (reason: Error) => reason.message,
  )
  expect(failure).toBe(error)
  expect(bridge.callsOf('app-state:clear-all-data')).toHaveLength(deletions)
  expect(queryClient.getQueryData(['day'])).toBe(error ? 'It rained.' : undefined)
  expect(backend.requests.filter((request) => request.includes('logout'))).toEqual(
    isDown ? [] : ['POST /auth/v1/logout?scope=local'],
  )
})

test('starts the onboarding when a new account signs in, and reports a wrong password', async () => {
  const bridge = installFakeBridge({
    'user-cache:exists': () => false,
    'app-state:get': () => appStateSnapshot('NO_USER'),
    'crypto:restoreCacheFromRemote': () => ({ success: false, noKeys: true }),
  })
  const { result } = await renderHook(useSignIn)
  await expect(result.mutateAsync({ ...ada, password: 'wrong' })).rejects.toThrow('Invalid login credentials')
  await result.mutateAsync(ada)
  expect(bridge.callsOf('onboarding:start')).toEqual([[fakeUserId(ada.email), ada.email]])
})

test.each([
  ['with an internal error', '{}', 503, 'application/json'],
  ['that is blocked by a firewall', '<h1>Blocked</h1>', 403, 'text/html'],
])('shows our own error message for a backend %s', async (_case, body, status, type) => {
  const { result } = await renderHook(useSignIn)
  vi.stubGlobal('fetch', async () => new Response(body, { status, headers: { 'content-type': type } }))
  await expect(result.mutateAsync(ada)).rejects.toThrow(NO_CONNECTION_MESSAGE)
})
