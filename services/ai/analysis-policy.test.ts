import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AnalysisRequestPolicy, isAnalysisRequest, retryAnalysisRequest } from './analysis-policy.ts'
import { AiProviderResponseError, AiRateLimitError, isUnusableAnswer, markUnusableAnswer } from './errors.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const outage = () => new AiProviderResponseError({ provider: 'tinfoil', status: 503, requestId: 'r', body: '' })

/** An operation whose first attempts fail as listed. */
function failing(...errors: unknown[]) {
  return vi.fn(async () => {
    if (errors.length > 0) throw errors.shift()
    return 'answer'
  })
}

/** One request inside the scope, as every stage of analysis makes it. */
const background = (policy: AnalysisRequestPolicy, operation: () => Promise<unknown>, signal?: AbortSignal) =>
  policy.run(signal, (scopeSignal) => retryAnalysisRequest(operation, scopeSignal))

test.each([
  ['nothing', [], 'answer', null],
  ['an outage', [outage()], 'answer', null],
  ['an outage that lasts', [outage(), outage()], 'status=503', 'service_unavailable'],
  ['a refused text', [outage(), markUnusableAnswer(new Error('refused'))], 'refused', null],
])('after %s', async (_case, errors, outcome, reason) => {
  const policy = new AnalysisRequestPolicy()
  const result = await background(policy, failing(...errors)).catch((error) => error)
  expect(String(result)).toContain(outcome)
  expect(policy.reason).toBe(reason)
})

test('a text that may fail alone pauses nothing, unless others fail as well or too much was asked', async () => {
  const policy = new AnalysisRequestPolicy()
  const ask = (errors: unknown[], failsAlone: true | 'perhaps' = 'perhaps') =>
    policy.run(undefined, () => retryAnalysisRequest(failing(...errors)), { failsAlone }).catch(isUnusableAnswer)
  const fail = () => ask([outage(), outage()])
  const failAsBefore = () => ask([outage(), outage()], true)
  const outcomes = [await fail(), await fail(), await ask([]), await fail(), await failAsBefore(), await fail()]
  expect([outcomes, policy.blocked]).toEqual([[true, true, 'answer', true, true, true], false])
  expect([await fail(), policy.blocked]).toEqual([false, true])

  policy.resume()
  expect([await ask([outage(), new AiRateLimitError()]), policy.blocked]).toEqual([false, true])
})

test('a conversation asks once and is held back by nothing', async () => {
  const operation = failing(outage())
  await expect(retryAnalysisRequest(operation)).rejects.toThrow('status=503')
  expect(operation).toHaveBeenCalledTimes(1)
})

test.each([
  [5, 60],
  [120, 120],
  [40 * 24 * 3600, 40 * 24 * 3600], // longer than a timer can be
])('a wish for %i seconds holds all background work back for %i', async (wished, held) => {
  const policy = new AnalysisRequestPolicy()
  const changes = vi.fn()
  policy.onChanged(changes)
  const first = background(policy, failing(new AiRateLimitError({ retryAfterMs: wished * 1000 })))
  await vi.advanceTimersByTimeAsync(0)
  const other = failing()
  const second = background(policy, other)
  await vi.advanceTimersByTimeAsync(held * 1000 - 1)
  expect(policy.rateLimited).toBe(true)
  expect(other).not.toHaveBeenCalled()
  expect(changes).toHaveBeenCalledTimes(1)

  await vi.advanceTimersByTimeAsync(2)
  expect(await Promise.all([first, second])).toEqual(['answer', 'answer'])
  expect(changes).toHaveBeenCalledTimes(2)
})

test('a pause ends all that runs and waits, until somebody goes on', async () => {
  const policy = new AnalysisRequestPolicy()
  const waiting = background(policy, failing(new AiRateLimitError())).catch((error) => error.message)
  const running = policy.run(undefined, async (signal) => {
    await vi.advanceTimersByTimeAsync(0)
    policy.pause('service_unavailable')
    return signal.aborted
  })
  await expect(running).rejects.toThrow('Analysis paused')
  expect(await waiting).toBe('Analysis paused')
  await expect(background(policy, failing())).rejects.toThrow('Analysis paused')

  policy.resume()
  expect(await background(policy, failing())).toBe('answer')
})

test('work from before a restart neither tries again nor pauses what runs now', async () => {
  const policy = new AnalysisRequestPolicy()
  const operation = vi.fn(async () => {
    policy.resume()
    throw outage()
  })
  // It has lost the signal that would have ended it.
  await expect(policy.run(undefined, () => retryAnalysisRequest(operation))).rejects.toThrow('Analysis restarted')
  expect(operation).toHaveBeenCalledTimes(1)
  expect(policy.blocked).toBe(false)
})

test('a connection that is gone ends the work and pauses nothing', async () => {
  const policy = new AnalysisRequestPolicy()
  const offline = new AbortController()
  policy.setConnectionCheck(async () => offline.abort(new Error('offline')))
  const operation = failing(new TypeError('fetch failed'))
  await expect(background(policy, operation, offline.signal)).rejects.toThrow('offline')
  expect(operation).toHaveBeenCalledTimes(1)
  expect(policy.blocked).toBe(false)
})

test('what others start when they hear of a change is no background work', async () => {
  const policy = new AnalysisRequestPolicy()
  const heard: boolean[] = []
  policy.onChanged(() => heard.push(isAnalysisRequest()))
  policy.setConnectionCheck(async () => heard.push(isAnalysisRequest()))
  await policy
    .run(undefined, async (signal) => {
      expect(isAnalysisRequest()).toBe(true)
      signal.addEventListener('abort', () => heard.push(isAnalysisRequest()))
      await retryAnalysisRequest(failing(new Error('cut off'), outage())).catch(() => {})
    })
    .catch(() => {})
  expect(heard).toEqual([false, false, false])
})

test('another user starts afresh, the same one does not', async () => {
  const policy = new AnalysisRequestPolicy()
  policy.setUser('ana')
  policy.pause('service_unavailable')
  policy.setUser('ana')
  expect(policy.blocked).toBe(true)
  policy.setUser('ben')
  expect(policy.blocked).toBe(false)
})
