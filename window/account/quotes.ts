/** The quotes beside the forms of the account screens. Each visit shows one of them. */

export const authQuotes = [
  'Some days only matter once you have written them down.',
  'The small moments are the ones you will look for later.',
  'What you notice today, you can return to for years.',
  'An ordinary evening is worth a few honest words.',
]

export const onboardingAdvice = [
  'Your journal is encrypted on this device and wherever it syncs.',
  'The AI that reads with you runs in confidential, secure enclaves.',
  ...authQuotes.slice(0, 2),
]

export const pickRandomQuote = (quotes: readonly string[]) => quotes[Math.floor(Math.random() * quotes.length)] ?? ''
