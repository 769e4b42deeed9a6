import type { User } from '@supabase/auth-js'
import { useEffect, useState } from 'react'
import { getBackendClient } from '../account/session/backend-client.ts'

/** Who is signed in, as the backend says; null when it can't be asked. */
export function useCurrentUser(): { user: User | null; isLoading: boolean } {
  const [answer, setAnswer] = useState<{ user: User | null }>()
  useEffect(() => {
    let isCurrent = true
    void readUser().then((user) => {
      if (isCurrent) setAnswer({ user })
    })
    return () => {
      isCurrent = false
    }
  }, [])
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
