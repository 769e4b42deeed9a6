import { expect, test } from 'vitest'
import { assertSafeSupabaseConfig, isDev, SUPABASE_URL } from './environment.ts'

const production = { url: 'https://backend.example', publishableKey: 'real' }
const local = (url: string, publishableKey = 'local') => ({ url, publishableKey })
const NOT_SEPARATE_ERROR = 'Development Supabase must use a separate loopback project and key.'

test('a checkout uses only the backend on this machine, and tells its workers that this is development', () => {
  expect([isDev, process.env.ORVALE_DEVELOPMENT, SUPABASE_URL]).toEqual([true, '1', 'http://127.0.0.1:54321'])
})

test.each([
  ['development', local('http://localhost:54321'), production, null],
  ['development', local('http://[::1]:54321/'), production, null],
  ['development', local('https://localhost:54321'), production, NOT_SEPARATE_ERROR],
  ['development', local('http://localhost:54321/rest'), production, NOT_SEPARATE_ERROR],
  ['development', local('http://me:pw@localhost:54321'), production, NOT_SEPARATE_ERROR],
  ['development', local('http://localhost.example'), production, NOT_SEPARATE_ERROR],
  ['development', local('http://localhost', 'real'), production, NOT_SEPARATE_ERROR],
  [
    'production',
    local(''),
    local('http://127.0.0.1:54321'),
    'Production Supabase cannot use the local development project.',
  ],
  ['production', local(''), local('https://backend.example', ''), 'Supabase configuration is incomplete.'],
])(
  '%s with the development backend %j and the production backend %j',
  (environment, development, hosted, expectedError) => {
    const check = () => assertSafeSupabaseConfig(environment, development, hosted)
    if (expectedError) expect(check).toThrow(expectedError)
    else expect(check).not.toThrow()
  },
)
