import { expect, test } from 'vitest'
import { assertSafeSupabaseConfig, isDev, SUPABASE_URL } from './environment.ts'

const production = { url: 'https://backend.example', publishableKey: 'real' }
const local = (url: string, publishableKey = 'local') => ({ url, publishableKey })
const NOT_SEPARATE = 'Development Supabase must use a separate loopback project and key.'

test('a checkout talks to this machine only, and tells its workers so', () => {
  expect([isDev, process.env.ORVALE_DEVELOPMENT, SUPABASE_URL]).toEqual([true, '1', 'http://127.0.0.1:54321'])
})

test.each([
  ['development', local('http://localhost:54321'), production, null],
  ['development', local('http://[::1]:54321/'), production, null],
  ['development', local('https://localhost:54321'), production, NOT_SEPARATE],
  ['development', local('http://localhost:54321/rest'), production, NOT_SEPARATE],
  ['development', local('http://me:pw@localhost:54321'), production, NOT_SEPARATE],
  ['development', local('http://localhost.example'), production, NOT_SEPARATE],
  ['development', local('http://localhost', 'real'), production, NOT_SEPARATE],
  [
    'production',
    local(''),
    local('http://127.0.0.1:54321'),
    'Production Supabase cannot use the local development project.',
  ],
  ['production', local(''), local('https://backend.example', ''), 'Supabase configuration is incomplete.'],
])('%s with %j and %j', (environment, development, hosted, refusal) => {
  const check = () => assertSafeSupabaseConfig(environment, development, hosted)
  if (refusal) expect(check).toThrow(refusal)
  else expect(check).not.toThrow()
})
