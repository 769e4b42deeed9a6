import type { AccessToken } from './chat-types.ts'

export const TINFOIL_PROXY_PATHS = {
  CHAT_COMPLETIONS: 'v1/chat/completions',
  RESPONSES: 'v1/responses',
  EMBEDDINGS: 'v1/embeddings',
  DECISIONS: 'v1/decisions',
} as const

export const DEFAULT_AI_REQUEST_TIMEOUT_MS = 600_000

export interface ProxyPost {
  path: string
  model: string
  /** A JSON object. */
  body: string
  accessToken: AccessToken
  proxyUrl: string
  requestId?: string
  accept?: 'application/json' | 'text/event-stream'
  timeout?: number
  signal?: AbortSignal
}

export async function postToTinfoilProxy(_post: ProxyPost): Promise<Response> {
  throw new Error('The AI client is not connected yet')
}
