import { expect, test } from 'vitest'
import { AiWorkCoordinator } from './work-coordinator.ts'

test('a waiting day keeps the next chapter from beginning, but not the last from ending', () => {
  const coordinator = new AiWorkCoordinator()
  expect(coordinator.tryAcquireSynthesis()).toBe(true)
  coordinator.setAnalysisDemand(true)
  expect(coordinator.tryAcquireAnalysis()).toBe(false)

  let acquired = false
  coordinator.onChanged(() => {
    acquired ||= coordinator.tryAcquireAnalysis()
  })
  coordinator.releaseSynthesis()
  expect(acquired).toBe(true)
  expect(coordinator.tryAcquireSynthesis()).toBe(false)

  coordinator.releaseAnalysis()
  expect(coordinator.tryAcquireSynthesis()).toBe(false)
})
