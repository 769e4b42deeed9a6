import { expect, onTestFinished, test, vi } from 'vitest'
import { startAiProxy } from '#dev/ai-proxy/server.ts'
import { useTestAiWork } from '#dev/test-ai-work.ts'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { createEmbeddings } from '#services/ai/embeddings.ts'
import { setHasValidSession, setServiceStatus, updateAccessToken } from '../app-state/app-state.ts'
import { clearDEK } from '../crypto/unlocked-key.ts'
import { getCurrentUserId } from '../db/connection.ts'
import { receiveMessage } from '../ipc/messages.ts'
import { registerNoticeWindow } from '../ipc/notices.ts'
import { aiAccessToken, mayAskAI } from './service-access.ts'

await useTestAiWork()

const expired = `h.${btoa(JSON.stringify({ exp: 1 }))}.s`

test('without a connection the last token is used as it is, and none without a session', async () => {
  setHasValidSession(true, expired)
  const offline = { hasInternet: false, isSupabaseAvailable: false }
  setTimeout(setServiceStatus, 100, offline) // it is noticed a moment later
  expect(await aiAccessToken()).toBe(expired)
  expect(await aiAccessToken()).toBe(expired)
  setHasValidSession(false)
  expect(await aiAccessToken()).toBeNull()
})

test('after hours without a connection the window takes a moment to renew the token, which pauses nothing', async () => {
  const service = await startAiProxy({ port: 0, readToken: (token) => (token === 'fresh' ? {} : 'expired') })
  onTestFinished(() => service.close())
  const refuse = vi.fn((_channel: string, { requestId }: { requestId?: string }) => {
    if (requestId) queueMicrotask(() => receiveMessage('session:refresh-response', [{ requestId, error: 'Offline' }]))
  })
  onTestFinished(registerNoticeWindow({ isDestroyed: false, send: refuse as never }))
  setHasValidSession(true, expired)
  const asked = () =>
    analysisRequestPolicy.run(undefined, (signal) =>
      createEmbeddings(['A walk'], { accessToken: aiAccessToken, proxyUrl: service.url, signal }),
    )
  const [first, second] = [asked(), asked()]
  await vi.waitFor(() => expect(refuse).toHaveBeenCalled())
  setTimeout(() => updateAccessToken('fresh'), 300)
  expect([await first, await second]).toHaveLength(2)
  expect(analysisRequestPolicy.blocked).toBe(false)
})

test('background work asks only for whose journal is open, with the service within reach and nothing paused', () => {
  const userId = getCurrentUserId()
  expect([mayAskAI(userId), mayAskAI('another'), mayAskAI(null)]).toEqual([true, false, false])
  analysisRequestPolicy.pause('service_unavailable')
  expect(mayAskAI(userId)).toBe(false)
  analysisRequestPolicy.resume()
  setServiceStatus({ hasInternet: false, isSupabaseAvailable: false })
  expect(mayAskAI(userId)).toBe(false)
  setServiceStatus({ hasInternet: true, isSupabaseAvailable: true })
  clearDEK()
  expect(mayAskAI(userId)).toBe(false)
})
