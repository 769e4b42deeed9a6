import { expect, test } from 'vitest'
import { isTrustedExternalUrl } from './external-links.ts'

test.each([
  ['the website', 'https://www.orvale.invalid/help', true],
  ['the website without www', 'https://orvale.invalid', true],
  ['a project of the backend vendor', 'https://some-project.supabase.co/auth/v1/authorize', true],
  ['a deeper host of a trusted domain, in capitals', 'https://Mail.Corp.GOOGLE.com/', true],
  ['the page for a forgotten password', 'http://127.0.0.1:54321/auth/v1/new-password', true],
  ['another page of the local backend', 'http://127.0.0.1:54321/auth/v1/authorize', false],
  ['plain http', 'http://accounts.google.com/', false],
  ['a user name', 'https://google.com@evil.example/', false],
  ['a user name on a trusted host', 'https://someone@accounts.google.com/', false],
  ['a host that only ends with the same letters', 'https://notgoogle.com/', false],
  ['a trusted host as the start of another', 'https://accounts.google.com.evil.example/', false],
  ['a local file', 'file:///etc/passwd', false],
  ['a host name instead of a URL', 'google.com', false],
])('%s: %s is trusted: %s', (_case, url, trusted) => {
  expect(isTrustedExternalUrl(url)).toBe(trusted)
})
