/** The steps in their order. */
export const ONBOARDING_STEPS = [
  'ENCRYPTION_SETUP',
  'RECOVERY_KEY_SETUP',
  'DISPLAY_NAME_SETUP',
  'EMAIL_MARKETING_CONSENT',
  'ONBOARDING_COMPLETE',
] as const

export type OnboardingStep = (typeof ONBOARDING_STEPS)[number]
