/**
 * Links that the system browser sends back to the program. Any web page can send one, so a link neither deletes a journal
 * nor signs anyone out: while this device holds the keys of an account, or someone is signed in, no link brings another.
 */

import { type AnyRouter, useRouter } from '@tanstack/react-router'
import { useEffect } from 'react'
import { dropSession, getBackendClient } from './backend-client.ts'
import { restoreUserAfterSignIn } from './restore-user.ts'

export function DeepLinkListener() {
  const router = useRouter()
  useEffect(() => {
    void handleWaitingDeepLink(router)
    return globalThis.shellAPI?.onDeepLink?.(() => void handleWaitingDeepLink(router))
  }, [router])
  return null
}

/** The notice only says that a link waits. The main process hands each link out once, so a reload repeats no sign-in. */
async function handleWaitingDeepLink(router: AnyRouter): Promise<void> {
  const url = await globalThis.shellAPI?.getPendingDeepLink?.().catch(() => null)
  if (url) await handleAuthDeepLink(url, router)
}

/** Completes a sign-in, or opens the page that the link names. A link that fails leaves everything as it is. */
export async function handleAuthDeepLink(url: string, router: AnyRouter): Promise<void> {
  try {
    const link = parseAuthLink(url)
    if (link.code || link.tokens) await signInByLink(link)
    else router.history.push(isPath(link.next) ? link.next : '/home')
  } catch {
    // The user stays on the current screen.
  }
}

interface AuthLink {
  code: string | null
  tokens: Tokens | null
  next: string
}

interface Tokens {
  access_token: string
  refresh_token: string
}

function parseAuthLink(url: string): AuthLink {
  const { searchParams, hash } = new URL(url)
  return {
    code: searchParams.get('code'),
    tokens: readTokens(searchParams) ?? readTokens(new URLSearchParams(hash.slice(1))),
    next: searchParams.get('next') || '/home',
  }
}

function readTokens(parameters: URLSearchParams): Tokens | null {
  const access_token = parameters.get('access_token')
  const refresh_token = parameters.get('refresh_token')
  return access_token && refresh_token ? { access_token, refresh_token } : null
}

const isPath = (text: string) => /^\/(?![/\\])/.test(text)

async function signInByLink({ code, tokens }: AuthLink): Promise<void> {
  const backend = getBackendClient()
  const holdsKeys = await appState.hasUserCache()
  const { appState: stateBefore, user: owner } = await appState.getState()
  // Someone who has signed in and is about to begin a journal must not go on in another's account without noticing.
  const account = holdsKeys ? owner?.id : (await backend.getSession()).data.session?.user.id
  if (!code && tokens && (holdsKeys || account) && !isTokenOf(account, tokens.access_token)) return

  const { data, error } = code ? await backend.exchangeCodeForSession(code) : await backend.setSession(tokens as Tokens)
  if (error || !data.user) return

  // Only the sign-in screens may bring another account to a device that has one.
  if (holdsKeys && stateBefore !== 'NO_USER' && data.user.id !== owner?.id) {
    await dropSession()
    return
  }
  await restoreUserAfterSignIn(data.user)
}

const LEAST_LIFETIME_S = 60

/**
 * An expired token would not be checked by the backend but exchanged for a new one, by the refresh token beside it, which
 * may be anybody's.
 */
function isTokenOf(userId: string | undefined, accessToken: string): boolean {
  const { sub, exp } = readClaims(accessToken)
  return userId !== undefined && sub === userId && typeof exp === 'number' && exp > Date.now() / 1000 + LEAST_LIFETIME_S
}

function readClaims(accessToken: string): { sub?: unknown; exp?: unknown } {
  const payload = accessToken.split('.')[1] ?? ''
  return JSON.parse(atob(payload.replaceAll('-', '+').replaceAll('_', '/'))) ?? {}
}
