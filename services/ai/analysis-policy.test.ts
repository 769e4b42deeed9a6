import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AnalysisRequestPolicy, isAnalysisRequest, retryAnalysisRequest } from './analysis-policy.ts'
import { AiProviderResponseError, AiRateLimitError, isCausedByText, markAsCausedByText } from './errors.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const outage = () => new AiProviderResponseError({ provider: 'tinfoil', status: 503, requestId: 'r', body: '' })

/** Returns a request that fails with each of these errors, one per attempt, and then succeeds. */
function failWith(...errors: unknown[]) {
  return vi.fn(async () => {
    if (errors.length > 0) throw errors.shift()
    return 'answer'
  })
}

/** Runs a request as background work, as the analysis does. */
const runInBackground = (policy: AnalysisRequestPolicy, operation: () => Promise<unknown>, signal?: AbortSignal) =>
  policy.run(signal, (scopeSignal) => retryAnalysisRequest(operation, scopeSignal))

test.each([
  ['that succeeds', [], 'answer', null],
  ['that fails once', [outage()], 'answer', null],
  ['that fails twice', [outage(), outage()], 'status=503', 'service_unavailable'],
  ['whose text is refused', [outage(), markAsCausedByText(new Error('refused'))], 'refused', null],
])('pauses background work if the service fails twice: a request %s', async (_case, errors, outcome, reason) => {
  const policy = new AnalysisRequestPolicy()
  const result = await runInBackground(policy, failWith(...errors)).catch((error) => error)
  expect(String(result)).toContain(outcome)
  expect(policy.reason).toBe(reason)
})

test('a text at which the service fails pauses nothing, unless it fails at several texts or limits the rate', async () => {
  const policy = new AnalysisRequestPolicy()
  const request = (errors: unknown[], failsAlone: true | 'perhaps' = 'perhaps') =>
    policy
      .run(undefined, () => retryAnalysisRequest(failWith(...errors)), { isolateFailure: failsAlone })
      .catch(isCausedByText)
  const fail = () => request([outage(), outage()])
  const failAgain = () => request([outage(), outage()], true)
  const outcomes = [await fail(), await fail(), await request([]), await fail(), await failAgain(), await fail()]
  expect([outcomes, policy.blocked]).toEqual([[true, true, 'answer', true, true, true], false])
  expect([await fail(), policy.blocked]).toEqual([false, true])

  policy.resume()
  expect([await request([outage(), new AiRateLimitError()]), policy.blocked]).toEqual([false, true])
})

test('a request of a conversation is tried only once', async () => {
  const operation = failWith(outage())
  await expect(retryAnalysisRequest(operation)).rejects.toThrow('status=503')
  expect(operation).toHaveBeenCalledTimes(1)
})

test.each([
  [5, 60],
  [120, 120],
  [40 * 24 * 3600, 40 * 24 * 3600], // longer than the longest possible timer
])('a rate limit with "Retry-After: %i" delays all background requests for %i seconds', async (retryAfter, delay) => {
  const policy = new AnalysisRequestPolicy()
  const changes = vi.fn()
  policy.onChanged(changes)
  const first = runInBackground(policy, failWith(new AiRateLimitError({ retryAfterMs: retryAfter * 1000 })))
  await vi.advanceTimersByTimeAsync(0)
  const otherRequest = failWith()
  const second = runInBackground(policy, otherRequest)
  await vi.advanceTimersByTimeAsync(delay * 1000 - 1)
  expect(policy.rateLimited).toBe(true)
  expect(otherRequest).not.toHaveBeenCalled()
  expect(changes).toHaveBeenCalledTimes(1)

  await vi.advanceTimersByTimeAsync(2)
  expect(await Promise.all([first, second])).toEqual(['answer', 'answer'])
  expect(changes).toHaveBeenCalledTimes(2)
})

test('a pause aborts running and waiting requests, and new ones fail until background work is resumed', async () => {
  const policy = new AnalysisRequestPolicy()
  const waiting = runInBackground(policy, failWith(new AiRateLimitError())).catch((error) => error.message)
  const running = policy.run(undefined, async (signal) => {
    await vi.advanceTimersByTimeAsync(0)
    policy.pause('service_unavailable')
    return signal.aborted
  })
  await expect(running).rejects.toThrow('Analysis paused')
  expect(await waiting).toBe('Analysis paused')
  await expect(runInBackground(policy, failWith())).rejects.toThrow('Analysis paused')

  policy.resume()
  expect(await runInBackground(policy, failWith())).toBe('answer')
})

test('work from before a restart neither repeats its request nor pauses the new work', async () => {
  const policy = new AnalysisRequestPolicy()
  const operation = vi.fn(async () => {
    policy.resume()
    throw outage()
  })
  // The request doesn't get the signal that would abort it.
  await expect(policy.run(undefined, () => retryAnalysisRequest(operation))).rejects.toThrow('Analysis restarted')
  expect(operation).toHaveBeenCalledTimes(1)
  expect(policy.blocked).toBe(false)
})

test('losing the internet connection ends the work, but pauses nothing', async () => {
  const policy = new AnalysisRequestPolicy()
  const offline = new AbortController()
  policy.setConnectionCheck(async () => offline.abort(new Error('offline')))
  const operation = failWith(new TypeError('fetch failed'))
  await expect(runInBackground(policy, operation, offline.signal)).rejects.toThrow('offline')
  expect(operation).toHaveBeenCalledTimes(1)
  expect(policy.blocked).toBe(false)
})

test('listeners run outside of the background work that notifies them', async () => {
  const policy = new AnalysisRequestPolicy()
  const runsInBackground: boolean[] = []
  policy.onChanged(() => runsInBackground.push(isAnalysisRequest()))
  policy.setConnectionCheck(async () => runsInBackground.push(isAnalysisRequest()))
  await policy
    .run(undefined, async (signal) => {
      expect(isAnalysisRequest()).toBe(true)
      signal.addEventListener('abort', () => runsInBackground.push(isAnalysisRequest()))
      await retryAnalysisRequest(failWith(new Error('cut off'), outage())).catch(() => {})
    })
    .catch(() => {})
  expect(runsInBackground).toEqual([false, false, false])
})

test('a pause ends when another user signs in, but not for the same user', async () => {
  const policy = new AnalysisRequestPolicy()
  policy.setUser('ana')
  policy.pause('service_unavailable')
  policy.setUser('ana')
  expect(policy.blocked).toBe(true)
  policy.setUser('ben')
  expect(policy.blocked).toBe(false)
})
