import { expect, test } from 'vitest'
import { AiWorkCoordinator } from './work-coordinator.ts'

test('while entries wait for their analysis, the current chapter is finished, but no new one is started', () => {
  const coordinator = new AiWorkCoordinator()
  expect(coordinator.tryAcquireSynthesis()).toBe(true)
  coordinator.setAnalysisDemand(true)
  expect(coordinator.tryAcquireAnalysis()).toBe(false)

  let hasStartedAnalysis = false
  coordinator.onChanged(() => {
    hasStartedAnalysis ||= coordinator.tryAcquireAnalysis()
  })
  coordinator.releaseSynthesis()
  expect(hasStartedAnalysis).toBe(true)
  expect(coordinator.tryAcquireSynthesis()).toBe(false)

  coordinator.releaseAnalysis()
  expect(coordinator.tryAcquireSynthesis()).toBe(false)
})
