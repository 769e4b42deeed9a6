import { randomUUID } from 'node:crypto'
import type { Backend } from './backend/server.ts'

export interface TestAccount {
  userId: string
  email: string
  accessToken: string
  /** Answers another access token, as good as new. */
  signIn(): Promise<string>
}

/** Makes a real account on a local backend, its e-mail address confirmed, and signs in. */
export async function signUp(backend: Backend): Promise<TestAccount> {
  const email = `${randomUUID()}@example.com`
  const post = async (path: string) => {
    const answer = await fetch(`${backend.url}/auth/v1/${path}`, {
      method: 'POST',
      headers: { apikey: backend.publishableKey, 'content-type': 'application/json' },
      body: JSON.stringify({ email, password: 'of the account, not of the journal' }),
    })
    return (await answer.json()) as { access_token: string; user: { id: string } }
  }
  await post('signup')
  await fetch(backend.mails.findLast(({ to }) => to === email)?.link ?? '')
  const session = await post('token?grant_type=password')
  return {
    userId: session.user.id,
    email,
    accessToken: session.access_token,
    signIn: async () => (await post('token?grant_type=password')).access_token,
  }
}
