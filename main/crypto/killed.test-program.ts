// Answers one key request and dies the moment the backend has written the key row, before it hears of it.
import { SUPABASE_URL } from '#config/environment.ts'
import { answerRequest } from '../ipc/requests.ts'
import { registerCryptoHandlers } from '../ipc-handlers/crypto.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'

const [backendUrl = '', accessToken = '', channel = '', payload = ''] = process.argv.slice(2)

const reach = globalThis.fetch
globalThis.fetch = async (input, init) => {
  const answer = await reach(String(input).replace(SUPABASE_URL, backendUrl), init)
  if (String(input).includes('/user_keys') && init?.method !== 'GET') process.kill(process.pid, 'SIGKILL')
  return answer
}

registerCryptoHandlers()
getSessionTokenService().setSession(accessToken)
console.log(await answerRequest(channel, [JSON.parse(payload)], null as never))
