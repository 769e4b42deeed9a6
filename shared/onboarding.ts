/** The steps of the first start, in their order. */
export const ONBOARDING_STEPS = [
  'ENCRYPTION_SETUP',
  'RECOVERY_KEY_SETUP',
  'DISPLAY_NAME_SETUP',
  'EMAIL_MARKETING_CONSENT',
  'ONBOARDING_COMPLETE',
] as const
