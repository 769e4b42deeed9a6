import { ONBOARDING_STEPS } from '#shared/onboarding.ts'

/** The steps that have a number. The final screen has none. */
export const onboardingSteps: readonly string[] = ONBOARDING_STEPS.slice(0, -1)

/** Returns the next step for the preview of the onboarding, which starts again after the final screen. */
export function nextOnboardingStep(step: string): string {
  const allSteps: readonly string[] = ONBOARDING_STEPS
  const nextIndex = allSteps.indexOf(step) + 1
  return allSteps[nextIndex] ?? ONBOARDING_STEPS[0]
}

/** Returns the number of a step, from 1 to `total`. For the final screen, `current` is 0. */
export function onboardingStepPosition(step: string): { current: number; total: number } {
  const current = onboardingSteps.indexOf(step) + 1
  return { current, total: onboardingSteps.length }
}

export interface StepProps {
  /**
   * Call this when the step is complete. It shows the step that the main process has stored, so store the next step
   * with `saveOnboardingStep` first. Resolves when the stored step is visible.
   */
  onComplete: () => Promise<void>
  /** If true, the step sends no requests and stores nothing. */
  preview: boolean
}

/** Stores the next step in the main process. Without this, a restart would repeat the current step. */
export async function saveOnboardingStep(step: string): Promise<void> {
  const { success, error } = await appState.updateOnboardingStep(step)
  if (!success) throw new Error(error || 'Failed to continue onboarding')
}
