import { expect, onTestFinished, test, vi } from 'vitest'
import { startAiProxy } from '#dev/ai-proxy/server.ts'
import { useTestAiService } from '#dev/test-ai-service.ts'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { createEmbeddings } from '#services/ai/embeddings.ts'
import { setHasValidSession, setServiceStatus, updateAccessToken } from '../app-state/app-state.ts'
import { clearDEK } from '../crypto/unlocked-key.ts'
import { getCurrentUserId } from '../db/connection.ts'
import { receiveMessage } from '../ipc/messages.ts'
import { registerNoticeWindow } from '../ipc/notices.ts'
import { getAiAccessToken, isAiAvailableForBackgroundWork } from './service-access.ts'

await useTestAiService()

const expiredToken = `h.${btoa(JSON.stringify({ exp: 1 }))}.s`

test('returns the expired token while offline, and null without a session', async () => {
  setHasValidSession(true, expiredToken)
  const offline = { hasInternet: false, isSupabaseAvailable: false }
  setTimeout(setServiceStatus, 100, offline) // being offline is noticed a moment later
  expect(await getAiAccessToken()).toBe(expiredToken)
  expect(await getAiAccessToken()).toBe(expiredToken)
  setHasValidSession(false)
  expect(await getAiAccessToken()).toBeNull()
})

test('requests wait until the window has renewed an expired token, instead of pausing background work', async () => {
  const service = await startAiProxy({ port: 0, readToken: (token) => (token === 'fresh' ? {} : 'expired') })
  onTestFinished(() => service.close())
  const failRefresh = vi.fn((_channel: string, { requestId }: { requestId?: string }) => {
    if (requestId) queueMicrotask(() => receiveMessage('session:refresh-response', [{ requestId, error: 'Offline' }]))
  })
  onTestFinished(registerNoticeWindow({ isDestroyed: false, send: failRefresh as never }))
  setHasValidSession(true, expiredToken)
  const requestEmbedding = () =>
    analysisRequestPolicy.run(undefined, (signal) =>
      createEmbeddings(['A walk'], { accessToken: getAiAccessToken, proxyUrl: service.url, signal }),
    )
  const [first, second] = [requestEmbedding(), requestEmbedding()]
  await vi.waitFor(() => expect(failRefresh).toHaveBeenCalled())
  setTimeout(() => updateAccessToken('fresh'), 300)
  expect([await first, await second]).toHaveLength(2)
  expect(analysisRequestPolicy.blocked).toBe(false)
})

test('background work may use the AI only for the open journal, while the service is reachable and nothing is paused', () => {
  const userId = getCurrentUserId()
  expect([
    isAiAvailableForBackgroundWork(userId),
    isAiAvailableForBackgroundWork('another'),
    isAiAvailableForBackgroundWork(null),
  ]).toEqual([true, false, false])
  analysisRequestPolicy.pause('service_unavailable')
  expect(isAiAvailableForBackgroundWork(userId)).toBe(false)
  analysisRequestPolicy.resume()
  setServiceStatus({ hasInternet: false, isSupabaseAvailable: false })
  expect(isAiAvailableForBackgroundWork(userId)).toBe(false)
  setServiceStatus({ hasInternet: true, isSupabaseAvailable: true })
  clearDEK()
  expect(isAiAvailableForBackgroundWork(userId)).toBe(false)
})
