/**
 * Handles links such as "orvale://…", with which the system's browser returns to the program after a sign-in. Any web
 * page can open such a link. Therefore, a link never deletes a journal, signs the user out or replaces the account of
 * this device.
 */

import type { User } from '@supabase/auth-js'
import { type AnyRouter, useRouter } from '@tanstack/react-router'
import { useEffect } from 'react'
import { endSession, getBackendClient } from './backend-client.ts'
import { restoreUserAfterSignIn } from './restore-user.ts'

export function DeepLinkListener() {
  const router = useRouter()
  useEffect(() => {
    void handleWaitingDeepLink(router)
    return globalThis.shellAPI?.onDeepLink?.(() => void handleWaitingDeepLink(router))
  }, [router])
  return null
}

/**
 * Handles the link with which the browser has opened the program, if there is one. The main process returns each link
 * only once, so reloading the page doesn't repeat a sign-in.
 */
async function handleWaitingDeepLink(router: AnyRouter): Promise<void> {
  const url = await globalThis.shellAPI?.getPendingDeepLink?.().catch(() => null)
  if (url) await handleAuthDeepLink(url, router)
}

/** Completes a sign-in, or opens the page that the link names. An invalid link changes nothing. */
export async function handleAuthDeepLink(url: string, router: AnyRouter): Promise<void> {
  try {
    const link = parseAuthLink(url)
    if (link.code || link.tokens) await signInWithLink(link)
    else router.history.push(isPathInApp(link.next) ? link.next : '/home')
  } catch {
    // Ignore a link that is invalid or can't be used. The user stays on the current screen.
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

/** Returns whether a link leads to a page of the program. Paths such as "//example.com" would lead to another host. */
function isPathInApp(path: string): boolean {
  const leadsToOtherHost = path.startsWith('//') || path.startsWith('/\\')
  return path.startsWith('/') && !leadsToOtherHost
}

async function signInWithLink(link: AuthLink): Promise<void> {
  const hasJournal = await appState.hasUserCache()
  const { appState: stateBefore, user: owner } = await appState.getState()
  const currentUserId = hasJournal ? owner?.id : await getSignedInUserId()
  const hasUser = hasJournal || currentUserId !== undefined
  if (hasUser && !isLinkAcceptableFor(currentUserId, link)) return

  const user = await startSession(link)
  if (!user) return

  // If the user has signed in with an account that doesn't own the journal, end that session. Only the sign-in screens
  // may change the account of this device.
  const isWrongAccount = hasJournal && stateBefore !== 'NO_USER' && user.id !== owner?.id
  if (isWrongAccount) await endSession()
  else await restoreUserAfterSignIn(user)
}

async function getSignedInUserId(): Promise<string | undefined> {
  const { data } = await getBackendClient().getSession()
  return data.session?.user.id
}

/**
 * Returns whether a link may sign in on a device that already has a user. If the link contains tokens instead of a
 * code, they must belong to this user. Otherwise, the link could sign the user in to another account unnoticed, and a
 * new journal would be created there.
 */
function isLinkAcceptableFor(userId: string | undefined, { code, tokens }: AuthLink): boolean {
  const hasOnlyTokens = !code && tokens
  return !hasOnlyTokens || isValidTokenOf(userId, tokens.access_token)
}

/** Signs in with the code or the tokens of a link. Returns null if the backend refuses them. */
async function startSession({ code, tokens }: AuthLink): Promise<User | null> {
  const backend = getBackendClient()
  const { data, error } = code ? await backend.exchangeCodeForSession(code) : await backend.setSession(tokens as Tokens)
  return error ? null : data.user
}

const MIN_TOKEN_LIFETIME_S = 60

/**
 * Returns whether an access token belongs to the user and stays valid for at least a minute. If the access token had
 * expired, the sign-in library would use the link's refresh token instead, which may belong to another account.
 */
function isValidTokenOf(userId: string | undefined, accessToken: string): boolean {
  const { sub, exp } = parseTokenClaims(accessToken)
  const nowInSeconds = Date.now() / 1000
  const isStillValid = typeof exp === 'number' && exp > nowInSeconds + MIN_TOKEN_LIFETIME_S
  return userId !== undefined && sub === userId && isStillValid
}

function parseTokenClaims(accessToken: string): { sub?: unknown; exp?: unknown } {
  const base64UrlPayload = accessToken.split('.')[1] ?? ''
  const base64Payload = base64UrlPayload.replaceAll('-', '+').replaceAll('_', '/')
  return JSON.parse(atob(base64Payload)) ?? {}
}
