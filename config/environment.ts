/**
 * Decides whether the program runs in development or in production, and which backend, AI service and website it uses.
 * The main process, its workers and the page import this module. All values are set when the module is loaded.
 */

import { version } from '../package.json'

export const APP_VERSION = version

interface BackendEndpoint {
  /** Base URL, without a path. */
  url: string
  publishableKey: string
}

/**
 * The URLs and publishable keys of the backends. The values for production are placeholders until there is a hosted
 * backend.
 */
const BACKENDS = {
  development: { url: 'http://127.0.0.1:54321', publishableKey: '' },
  production: {
    url: 'https://backend.orvale.invalid',
    publishableKey: 'sb_publishable_set_before_the_first_release_00',
  },
} satisfies Record<string, BackendEndpoint>

const TINFOIL_PROXY_URLS = { development: 'http://127.0.0.1:8787', production: 'https://ai.orvale.invalid' }

export const WEBSITE_URL = 'https://www.orvale.invalid'

/** Redirects to the current invitation to the community. So the invitation can change without a new release. */
export const COMMUNITY_URL = `${WEBSITE_URL}/community`

/**
 * Origin of a web page that proves which program runs on the AI service's server. Orvale's window shows this web page
 * in a frame.
 */
export const TINFOIL_VERIFICATION_CENTER_ORIGIN = 'https://verification-center.tinfoil.sh'

/**
 * Replaces the key of the local backend if none is set. The backend refuses this placeholder, but its client can't be
 * created with an empty key.
 */
const PLACEHOLDER_KEY = 'no-local-key'

// The page has no `process`. Instead, the bridge gives the page two global variables: `isDev` and
// `localSupabasePublishableKey`.
declare const process: { env: Record<string, string | undefined> } | undefined
const processEnv = typeof process === 'undefined' ? undefined : process.env
const bridgeGlobals = globalThis as { isDev?: boolean; localSupabasePublishableKey?: string | null }
const pageBuildEnv = (import.meta as { env?: Record<string, unknown> }).env

/**
 * True in a checkout, false in a release. The build of a release replaces `process.env.ORVALE_PACKAGED` with "1". In a
 * checkout, set this variable to try out what only a packaged program does.
 */
export const isDev =
  typeof process === 'undefined'
    ? (bridgeGlobals.isDev ?? pageBuildEnv?.DEV === true)
    : process.env.ORVALE_PACKAGED !== '1'

if (processEnv) {
  // Always set this variable, because workers and the bridge read it, and this process may have inherited an old value.
  processEnv.ORVALE_DEVELOPMENT = isDev ? '1' : '0'
  processEnv.CONFIDENTIAL_AI_CHAT_STREAMING_ENABLED ??= '0'
}

export const SUPABASE_ENV = isDev ? 'development' : 'production'

const localPublishableKey =
  bridgeGlobals.localSupabasePublishableKey ||
  (pageBuildEnv?.VITE_ORVALE_LOCAL_SUPABASE_KEY as string | undefined) ||
  processEnv?.ORVALE_LOCAL_SUPABASE_KEY ||
  BACKENDS.development.publishableKey ||
  PLACEHOLDER_KEY

const backends = { ...BACKENDS, development: { ...BACKENDS.development, publishableKey: localPublishableKey } }
assertSafeSupabaseConfig(SUPABASE_ENV, backends.development, backends.production)

export const { url: SUPABASE_URL, publishableKey: SUPABASE_PUBLISHABLE_KEY } = backends[SUPABASE_ENV]
export const TINFOIL_PROXY_URL = TINFOIL_PROXY_URLS[SUPABASE_ENV]

/**
 * The page for a forgotten password. In development, this is a page of the local backend, because the website doesn't
 * know the accounts of that backend.
 */
export const FORGOT_PASSWORD_URL = isDev
  ? `${SUPABASE_URL}/auth/v1/new-password`
  : `${WEBSITE_URL}/auth/forgot-password`

export function getSupabaseConfig(): BackendEndpoint {
  return { url: SUPABASE_URL, publishableKey: SUPABASE_PUBLISHABLE_KEY }
}

export interface AnalysisConfig {
  supabaseUrl: string
  supabasePublishableKey: string
  tinfoilProxyUrl: string
}

export interface SyncConfig {
  /** Milliseconds to wait after the last local change before it is pushed. */
  debounceMs: number
  periodicIntervalMs: number
  supabaseUrl: string
  supabasePublishableKey: string
}

export function getSyncConfig(): SyncConfig {
  return {
    debounceMs: 5000,
    periodicIntervalMs: 60_000,
    supabaseUrl: SUPABASE_URL,
    supabasePublishableKey: SUPABASE_PUBLISHABLE_KEY,
  }
}

export function getAnalysisConfig(): AnalysisConfig {
  return {
    supabaseUrl: SUPABASE_URL,
    supabasePublishableKey: SUPABASE_PUBLISHABLE_KEY,
    tinfoilProxyUrl: TINFOIL_PROXY_URL,
  }
}

export const getSynthesisConfig = getAnalysisConfig

/** Returns whether this is the URL of a backend on this machine, which works without a network. */
export function isLocalSupabaseUrl(value: string): boolean {
  if (!URL.canParse(value)) return false
  const url = new URL(value)
  const isThisMachine = ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname)
  const hasCredentials = url.username !== '' || url.password !== ''
  const isBaseUrl = url.pathname === '/' && url.search === '' && url.hash === ''
  return url.protocol === 'http:' && isThisMachine && !hasCredentials && isBaseUrl
}

/**
 * Throws if development would use the production backend, which has the journals of real users, or if a release would
 * use a backend on the user's own machine.
 */
export function assertSafeSupabaseConfig(
  environment: string,
  development: BackendEndpoint,
  production: BackendEndpoint,
): void {
  if (!production.url || !production.publishableKey) throw new Error('Supabase configuration is incomplete.')
  if (environment === 'development') {
    const isSeparateLocalBackend =
      development.publishableKey &&
      isLocalSupabaseUrl(development.url) &&
      development.url !== production.url &&
      development.publishableKey !== production.publishableKey
    if (!isSeparateLocalBackend) throw new Error('Development Supabase must use a separate loopback project and key.')
  } else if (isLocalSupabaseUrl(production.url)) {
    throw new Error('Production Supabase cannot use the local development project.')
  }
}
