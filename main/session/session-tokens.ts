/**
 * Keeps the access token for the backend in memory. The window signs in and refreshes the token. When the main process
 * needs a token and the stored one is about to expire, this service requests a new one from the windows.
 */

import { randomUUID } from 'node:crypto'
import { createEvent } from '#services/in-process-event.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { SessionRefreshResponse } from '#shared/bridge/session.ts'
import { onWindowMessage } from '../ipc/messages.ts'
import { notifyWindows } from '../ipc/notices.ts'
import { readTokenClaims } from './token-claims.ts'

interface TokenChange {
  userId: string | null
  accessToken: string
}

type SessionInvalidReason = 'signed_out' | 'no_renderer' | 'refresh_timeout' | 'refresh_failed'

export interface SessionInvalid {
  reason: SessionInvalidReason
  error?: string
}

export type SessionRefreshOutcome =
  | { type: 'success'; accessToken: string; userId: string | null }
  | { type: 'failed'; reason: Exclude<SessionInvalidReason, 'signed_out'>; error?: string }

const REFRESH_RESPONSE_TIMEOUT_MS = 7000
/**
 * Tokens are refreshed this number of seconds before they expire. Otherwise they could expire on their way to the
 * backend.
 */
const REFRESH_SKEW_SECONDS = 60

const log = createLogger('SessionTokenService')

export class SessionTokenService {
  #userId: string | null = null
  #accessToken: string | null = null
  #inFlightRefresh: Promise<SessionRefreshOutcome> | null = null
  #ownerGetter: () => string | null = () => null
  /** How far this computer's clock is ahead of the backend's. Negative if it is behind. */
  #clockAheadMs = 0
  readonly #tokenChanged = createEvent<TokenChange>('token-changed')
  readonly #sessionInvalid = createEvent<SessionInvalid>('session-invalid')

  readonly onTokenChanged = this.#tokenChanged.on
  readonly onSessionInvalid = this.#sessionInvalid.on

  getUserId(): string | null {
    return this.#userId
  }

  /** Returns the token without refreshing it, so it may have expired. */
  getStoredAccessToken(): string | null {
    return this.#accessToken
  }

  /**
   * `getter` returns the id of this device's owner, or null. If there is an owner, other users' tokens are rejected.
   */
  setDeviceOwnerGetter(getter: () => string | null): void {
    this.#ownerGetter = getter
  }

  /**
   * Stores a new token. Returns false and clears the session if the token belongs to another user than this device's
   * owner. Requests about the owner's keys would fail with such a token, even if the password is right.
   */
  setSession(accessToken: string): boolean {
    const userId = readTokenClaims(accessToken).userId ?? this.#userId
    const ownerId = this.#ownerGetter()
    const isAnotherUser = ownerId !== null && userId !== null && userId !== ownerId
    if (isAnotherUser) {
      this.clear('signed_out')
      return false
    }
    const tokenChanged = accessToken !== this.#accessToken
    const userChanged = userId !== this.#userId
    this.#userId = userId
    this.#accessToken = accessToken
    if (!tokenChanged && !userChanged) return true
    log.debug('Session stored', { tokenChanged, userChanged })
    this.#tokenChanged.emit({ userId, accessToken })
    return true
  }

  /**
   * Tells this service what time it is on the backend. The backend's clock decides when a token expires, and this
   * computer's clock may be hours off.
   */
  setBackendTime(time: Date): void {
    this.#clockAheadMs = Date.now() - time.getTime()
  }

  clear(reason: SessionInvalidReason = 'signed_out', error?: string): void {
    if (!this.#userId && !this.#accessToken) return
    this.#userId = null
    this.#accessToken = null
    log.info('Session cleared', { reason })
    this.#sessionInvalid.emit({ reason, error })
  }

  /**
   * Returns a token that is valid for the next request, and refreshes it if necessary. Returns null if there is no
   * session or the refresh fails.
   */
  async getFreshAccessToken(): Promise<string | null> {
    const token = this.#accessToken
    // Also request a new token if a failed refresh has removed the old one. The window only sends a new token by itself
    // when the old token has expired by this computer's clock. If the clock is slow, that can be hours later.
    const needsRefresh = token ? this.#expiresWithin(token, REFRESH_SKEW_SECONDS) : this.#userId !== null
    if (!needsRefresh) return token
    const outcome = await this.refresh()
    return outcome.type === 'success' ? outcome.accessToken : null
  }

  isTokenExpired(token: string): boolean {
    return this.#expiresWithin(token, 0)
  }

  #expiresWithin(token: string, seconds: number): boolean {
    const { expiresAt } = readTokenClaims(token)
    return expiresAt !== null && Date.now() - this.#clockAheadMs >= (expiresAt - seconds) * 1000
  }

  /** Requests a new token from the windows. Calls during a refresh get the same result. Never rejects. */
  refresh(): Promise<SessionRefreshOutcome> {
    this.#inFlightRefresh ??= this.#performRefresh().finally(() => {
      this.#inFlightRefresh = null
    })
    return this.#inFlightRefresh
  }

  async #performRefresh(): Promise<SessionRefreshOutcome> {
    const oldToken = this.#accessToken
    const response = await requestTokenFromOpenWindows()
    if (response === 'no_renderer') {
      log.warn('Refresh aborted: no renderer window available')
      return this.#fail('no_renderer')
    }
    if (response === 'timeout') {
      // A page that was reloaded during the request can't respond to it, but sends a new token when it starts.
      const newToken = this.#accessToken
      if (newToken && newToken !== oldToken) return { type: 'success', accessToken: newToken, userId: this.#userId }
      log.warn('Refresh timed out waiting for renderer response', { timeoutMs: REFRESH_RESPONSE_TIMEOUT_MS })
      return this.#fail('refresh_timeout')
    }
    const { accessToken, error: refreshError } = response as { accessToken?: unknown; error?: unknown }
    if (refreshError || typeof accessToken !== 'string' || !accessToken) {
      const error = refreshError ? String(refreshError) : 'Renderer returned no access token'
      log.warn('Refresh failed', { error })
      this.#accessToken = null
      return this.#fail('refresh_failed', error)
    }
    if (!this.setSession(accessToken))
      return this.#fail('refresh_failed', 'The window holds the session of another account')
    return { type: 'success', accessToken, userId: this.#userId }
  }

  #fail(reason: Exclude<SessionInvalidReason, 'signed_out'>, error?: string): SessionRefreshOutcome {
    const failure = error === undefined ? { reason } : { reason, error }
    this.#sessionInvalid.emit(failure)
    return { type: 'failed', ...failure }
  }
}

/** Sends a request for a new token to all windows. Returns the first response. */
function requestTokenFromOpenWindows(): Promise<SessionRefreshResponse | 'no_renderer' | 'timeout'> {
  return new Promise((resolve) => {
    const requestId = randomUUID()
    const settle = (response: SessionRefreshResponse | 'no_renderer' | 'timeout') => {
      clearTimeout(timer)
      stopListening()
      resolve(response)
    }
    const timer = setTimeout(() => settle('timeout'), REFRESH_RESPONSE_TIMEOUT_MS)
    const stopListening = onWindowMessage('session:refresh-response', (response) => {
      if (response?.requestId === requestId) settle(response)
    })
    if (notifyWindows('session:request-refresh', { requestId }) === 0) settle('no_renderer')
  })
}

const service = new SessionTokenService()

export const getSessionTokenService = () => service
