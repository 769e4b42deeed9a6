/** What the design preview shows in place of a real account. */

export const designPreviewUser = { user_id: 'onboarding-design-preview', email: 'mira@example.com' }

/** Never a key: these are just words. */
export const samplePhrase =
  'orchard lantern velvet minute harbor copper walnut gentle ribbon season planet silver ' +
  'meadow anchor simple butter window travel cousin pepper island marble thunder almost'
