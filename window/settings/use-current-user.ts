import type { User } from '@supabase/auth-js'
import { useEffect, useState } from 'react'
import { getBackendClient } from '../account/session/backend-client.ts'

/** Who is signed in, as the backend says; null as long as it can't be asked. */
export function useCurrentUser(isUnavailable: boolean): { user: User | null; isLoading: boolean } {
  const [answer, setAnswer] = useState<{ user: User | null }>()
  const isKnown = Boolean(answer?.user)
  // Also asks once more when the connection is back.
  useEffect(() => {
    if (isKnown) return
    let isCurrent = true
    void readUser().then((user) => {
      if (isCurrent) setAnswer({ user })
    })
    return () => {
      isCurrent = false
    }
  }, [isKnown, isUnavailable])
  return { user: answer?.user ?? null, isLoading: !answer }
}

async function readUser(): Promise<User | null> {
  try {
    const { data, error } = await getBackendClient().getUser()
    if (error) throw error
    return data.user
  } catch (error) {
    console.error('Error fetching user:', error)
    return null
  }
}
