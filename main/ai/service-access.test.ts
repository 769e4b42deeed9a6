import { expect, test } from 'vitest'
import { useTestAiWork } from '#dev/test-ai-work.ts'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { setHasValidSession, setServiceStatus } from '../app-state/app-state.ts'
import { clearDEK } from '../crypto/held-key.ts'
import { getCurrentUserId } from '../db/connection.ts'
import { aiAccessToken, mayAskAI } from './service-access.ts'

await useTestAiWork()

test('a token that can not be renewed now is used as it is, and none without a session', async () => {
  const expired = `h.${btoa(JSON.stringify({ exp: 1 }))}.s`
  setHasValidSession(true, expired)
  expect(await aiAccessToken()).toBe(expired)
  setHasValidSession(false)
  expect(await aiAccessToken()).toBeNull()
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
