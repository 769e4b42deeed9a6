import { getSessionTokenService } from '../session/session-tokens.ts'

/** A token for a request that follows at once, or the given one when there is no fresher. Never rejects. */
export async function refreshAiAccessToken(currentAccessToken: string): Promise<string> {
  return (await getSessionTokenService().getFreshAccessToken()) ?? currentAccessToken
}
