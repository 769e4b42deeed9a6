/**
 * Types a session refresh: a notice asks for it, and the response message carries a `requestId`
 * too, with either a token or an error.
 */
export interface SessionMessages {
  'session:refresh-response': (response: SessionRefreshResponse) => void
}

export interface SessionNotices {
  'session:request-refresh': (request: SessionRefreshRequest) => void
}

export interface SessionRefreshRequest {
  requestId: string
}

export type SessionRefreshResponse =
  { requestId: string; accessToken: string; userId: string } | { requestId: string; error: string }
