import { randomUUID } from 'node:crypto'
import type { Backend } from './backend/server.ts'

export interface TestAccount {
  userId: string
  email: string
  accessToken: string
  /** Signs in again, and returns the new access token. */
  signIn(): Promise<string>
}

/** Creates an account on a local backend, confirms its email address and signs in. */
export async function signUp(backend: Backend): Promise<TestAccount> {
  const email = `${randomUUID()}@example.com`
  const sendCredentials = async (path: string) => {
    const response = await fetch(`${backend.url}/auth/v1/${path}`, {
      method: 'POST',
      headers: { apikey: backend.publishableKey, 'content-type': 'application/json' },
      body: JSON.stringify({ email, password: 'of the account, not of the journal' }),
    })
    return (await response.json()) as { access_token: string; user: { id: string } }
  }
  await sendCredentials('signup')
  await fetch(backend.mails.findLast(({ to }) => to === email)?.link ?? '')
  const session = await sendCredentials('token?grant_type=password')
  return {
    userId: session.user.id,
    email,
    accessToken: session.access_token,
    signIn: async () => (await sendCredentials('token?grant_type=password')).access_token,
  }
}
