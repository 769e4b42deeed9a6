import type { User } from '@supabase/auth-js'
import { useEffect, useState } from 'react'
import { getBackendClient } from '../account/session/backend-client.ts'

/**
 * Returns the signed-in user. The user is null while the backend can't be reached. The hook asks again when
 * `retryWhenChanged` changes, for example when the connection is back.
 */
export function useCurrentUser(retryWhenChanged: boolean): { user: User | null; isLoading: boolean } {
  const [response, setResponse] = useState<{ user: User | null }>()
  const isKnown = Boolean(response?.user)
  useEffect(() => {
    if (isKnown) return
    let isCurrent = true
    void fetchUser().then((user) => {
      if (isCurrent) setResponse({ user })
    })
    return () => {
      isCurrent = false
    }
  }, [isKnown, retryWhenChanged])
  return { user: response?.user ?? null, isLoading: !response }
}

async function fetchUser(): Promise<User | null> {
  try {
    const { data, error } = await getBackendClient().getUser()
    if (error) throw error
    return data.user
  } catch (error) {
    console.error('Error fetching user:', error)
    return null
  }
}
