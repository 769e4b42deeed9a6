import { ONBOARDING_STEPS } from '#shared/onboarding.ts'

/** The numbered steps; the closing screen follows them. */
export const onboardingSteps: readonly string[] = ONBOARDING_STEPS.slice(0, -1)

export function nextOnboardingStep(step: string): string {
  return ONBOARDING_STEPS[onboardingSteps.indexOf(step) + 1] ?? 'ONBOARDING_COMPLETE'
}

/** Counted from 1; 0 for what is no numbered step. */
export function onboardingStepPosition(step: string): { current: number; total: number } {
  return { current: onboardingSteps.indexOf(step) + 1, total: onboardingSteps.length }
}

/** What every step is given. */
export interface StepProps {
  /** The step's successor stands in the main process by then; ends when the next screen is there. */
  onComplete: () => Promise<void>
  /** Asks and stores nothing. */
  preview: boolean
}

/** Without its successor in the main process, a restart would repeat the step. */
export async function advanceTo(step: string): Promise<void> {
  const { success, error } = await appState.updateOnboardingStep(step)
  if (!success) throw new Error(error || 'Failed to continue onboarding')
}
