/**
 * Where the program runs and whom it talks to: development or production, the backend, the AI proxy, the website.
 * The main process, its workers and the window all read this one module. Everything is decided while it loads.
 */

import { version } from '../package.json'

export const APP_VERSION = version

interface BackendEndpoint {
  /** Base address, without a path. */
  url: string
  publishableKey: string
}

/** The production addresses and key are set here when a hosted project exists for a release. */
const BACKENDS = {
  development: { url: 'http://127.0.0.1:54321', publishableKey: '' },
  production: {
    url: 'https://backend.orvale.invalid',
    publishableKey: 'sb_publishable_set_before_the_first_release_00',
  },
} satisfies Record<string, BackendEndpoint>

const AI_PROXIES = { development: 'http://127.0.0.1:8787', production: 'https://ai.orvale.invalid' }

export const WEBSITE_URL = 'https://www.orvale.invalid'

/** Leads on to the community's current invitation, which can then change without a release. */
export const COMMUNITY_URL = `${WEBSITE_URL}/community`

/** Shows the proof of what runs behind the AI proxy, inside a frame of the window. */
export const VERIFICATION_CENTER_ORIGIN = 'https://verification-center.tinfoil.sh'

/** No backend accepts it, but its client can be created with it. */
const NO_LOCAL_KEY = 'no-local-key'

// The window has no `process`; what it may know of its surroundings are these two globals of the bridge.
declare const process: { env: Record<string, string | undefined> } | undefined
const processEnv = typeof process === 'undefined' ? undefined : process.env
const bridge = globalThis as { isDev?: boolean; localSupabasePublishableKey?: string | null }
const windowBuild = (import.meta as { env?: Record<string, unknown> }).env

/**
 * Running from a checkout is development. A release build writes ORVALE_PACKAGED into the code; in a checkout the variable
 * lets one try what only a packaged program does.
 */
export const isDev =
  typeof process === 'undefined' ? (bridge.isDev ?? windowBuild?.DEV === true) : process.env.ORVALE_PACKAGED !== '1'

if (processEnv) {
  // Workers and the window's bridge go by this flag, so a stale inherited value must not survive.
  processEnv.ORVALE_DEVELOPMENT = isDev ? '1' : '0'
  processEnv.CONFIDENTIAL_AI_CHAT_STREAMING_ENABLED ??= '0'
}

export const SUPABASE_ENV = isDev ? 'development' : 'production'

const localKey =
  bridge.localSupabasePublishableKey ||
  (windowBuild?.VITE_ORVALE_LOCAL_SUPABASE_KEY as string | undefined) ||
  processEnv?.ORVALE_LOCAL_SUPABASE_KEY ||
  BACKENDS.development.publishableKey ||
  NO_LOCAL_KEY

const backends = { ...BACKENDS, development: { ...BACKENDS.development, publishableKey: localKey } }
assertSafeSupabaseConfig(SUPABASE_ENV, backends.development, backends.production)

export const { url: SUPABASE_URL, publishableKey: SUPABASE_PUBLISHABLE_KEY } = backends[SUPABASE_ENV]
export const TINFOIL_PROXY_URL = AI_PROXIES[SUPABASE_ENV]

/** The website knows nothing of the accounts that a local backend keeps. */
export const FORGOT_PASSWORD_URL = isDev
  ? `${SUPABASE_URL}/auth/v1/new-password`
  : `${WEBSITE_URL}/auth/forgot-password`

export function getSupabaseConfig(): BackendEndpoint {
  return { url: SUPABASE_URL, publishableKey: SUPABASE_PUBLISHABLE_KEY }
}

export interface AiWorkConfig {
  supabaseUrl: string
  supabasePublishableKey: string
  tinfoilProxyUrl: string
}

export interface SyncConfig {
  /** Quiet time after a local change before it is pushed. */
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

export function getAnalysisConfig(): AiWorkConfig {
  return {
    supabaseUrl: SUPABASE_URL,
    supabasePublishableKey: SUPABASE_PUBLISHABLE_KEY,
    tinfoilProxyUrl: TINFOIL_PROXY_URL,
  }
}

export const getSynthesisConfig = getAnalysisConfig

/** A backend on this very machine, which is reachable without a network. */
export function isLocalSupabaseUrl(value: string): boolean {
  if (!URL.canParse(value)) return false
  const url = new URL(value)
  return (
    url.protocol === 'http:' &&
    ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname) &&
    !url.username &&
    !url.password &&
    url.pathname === '/' &&
    !url.search &&
    !url.hash
  )
}

/** Development must never reach the journals of real people, nor a release a service on somebody's own machine. */
export function assertSafeSupabaseConfig(
  environment: string,
  development: BackendEndpoint,
  production: BackendEndpoint,
): void {
  if (!production.url || !production.publishableKey) throw new Error('Supabase configuration is incomplete.')
  if (environment === 'development') {
    const separate =
      development.publishableKey &&
      isLocalSupabaseUrl(development.url) &&
      development.url !== production.url &&
      development.publishableKey !== production.publishableKey
    if (!separate) throw new Error('Development Supabase must use a separate loopback project and key.')
  } else if (isLocalSupabaseUrl(production.url)) {
    throw new Error('Production Supabase cannot use the local development project.')
  }
}
