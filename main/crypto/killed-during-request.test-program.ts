// Simulates a crash for `key-requests.test.ts`: handles one request about keys, and kills itself when the keys are
// stored on the backend but not yet on this device.
import { SUPABASE_URL } from '#config/environment.ts'
import { answerRequest } from '../ipc/requests.ts'
import { registerCryptoHandlers } from '../ipc-handlers/crypto.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'

const [backendUrl = '', accessToken = '', channel = '', payload = ''] = process.argv.slice(2)

const originalFetch = globalThis.fetch
globalThis.fetch = async (input, init) => {
  const response = await originalFetch(String(input).replace(SUPABASE_URL, backendUrl), init)
  if (String(input).includes('/user_keys') && init?.method !== 'GET') process.kill(process.pid, 'SIGKILL')
  return response
}

registerCryptoHandlers()
getSessionTokenService().setSession(accessToken)
console.log(await answerRequest(channel, [JSON.parse(payload)], null as never))
