/** Which links may open in the system's browser. */

import { FORGOT_PASSWORD_URL, SUPABASE_URL, VERIFICATION_CENTER_ORIGIN, WEBSITE_URL } from './environment.ts'

const website = new URL(WEBSITE_URL).hostname

const TRUSTED_HOSTS = new Set([
  website,
  website.replace(/^www\./, ''),
  'discord.gg',
  new URL(VERIFICATION_CENTER_ORIGIN).hostname,
  'accounts.google.com',
  new URL(SUPABASE_URL).hostname,
])
const TRUSTED_DOMAINS = ['supabase.co', 'google.com']

export function isTrustedExternalUrl(value: string): boolean {
  if (!URL.canParse(value)) return false
  // In a checkout this is a page of the local backend, which has no certificate. No other may open: nobody comes back from its
  // sign-in with Google.
  if (value === FORGOT_PASSWORD_URL) return true
  const url = new URL(value)
  return url.protocol === 'https:' && !url.username && !url.password && isKnownTrustedHost(url.hostname)
}

/** All that a log may say of a link: it may stand in the journal, and may carry a secret. */
export function schemeOf(url: string): string | null {
  return URL.canParse(url) ? new URL(url).protocol : null
}

function isKnownTrustedHost(host: string): boolean {
  return TRUSTED_HOSTS.has(host) || TRUSTED_DOMAINS.some((domain) => host === domain || host.endsWith(`.${domain}`))
}
