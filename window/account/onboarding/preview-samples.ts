/** Sample data for the design preview of the onboarding, which has no real account. */

export const designPreviewUser = { user_id: 'onboarding-design-preview', email: 'mira@example.com' }

/** Sample words, not the recovery phrase of a real journal. */
export const sampleRecoveryPhrase =
  'orchard lantern velvet minute harbor copper walnut gentle ribbon season planet silver ' +
  'meadow anchor simple butter window travel cousin pepper island marble thunder almost'
