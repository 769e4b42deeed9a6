/** Decides which links may be opened in the user's own browser. */

import { FORGOT_PASSWORD_URL, SUPABASE_URL, TINFOIL_VERIFICATION_CENTER_ORIGIN, WEBSITE_URL } from './environment.ts'

const website = new URL(WEBSITE_URL).hostname

const ALLOWED_EXTERNAL_HOSTS = new Set([
  website,
  website.replace(/^www\./, ''),
  'discord.gg',
  new URL(TINFOIL_VERIFICATION_CENTER_ORIGIN).hostname,
  'accounts.google.com',
  new URL(SUPABASE_URL).hostname,
])
const TRUSTED_DOMAINS = ['supabase.co', 'google.com']

export function isTrustedExternalUrl(value: string): boolean {
  if (!URL.canParse(value)) return false
  // In development, the page for a forgotten password comes from the local backend over plain HTTP. The checks below
  // refuse plain HTTP, so allow this page first. The local backend's page for signing in with Google stays blocked,
  // because in development the browser can't return to the program afterwards.
  if (value === FORGOT_PASSWORD_URL) return true
  const url = new URL(value)
  const hasCredentials = url.username !== '' || url.password !== ''
  return url.protocol === 'https:' && !hasCredentials && isKnownTrustedHost(url.hostname)
}

/**
 * Returns the scheme of a link, such as "https:". Log only this part of a link: the rest may be text from the journal,
 * or contain a secret.
 */
export function getUrlScheme(url: string): string | null {
  return URL.canParse(url) ? new URL(url).protocol : null
}

function isKnownTrustedHost(host: string): boolean {
  return ALLOWED_EXTERNAL_HOSTS.has(host) || TRUSTED_DOMAINS.some((domain) => isSubdomainOf(host, domain))
}

function isSubdomainOf(host: string, domain: string): boolean {
  return host === domain || host.endsWith(`.${domain}`)
}
