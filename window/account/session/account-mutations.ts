/**
 * Hooks for signing up, in and out. No screen needs to navigate afterwards: the app state changes, and `AppStateGate`
 * shows the next screen.
 */

import { useMutation, useQueryClient } from '@tanstack/react-query'
import { CONFIRMED_EMAIL_URL, getBackendClient } from './backend-client.ts'
import { restoreUserAfterSignIn, throwIfFailed } from './restore-user.ts'

export interface Credentials {
  email: string
  password: string
}

export function useSignIn() {
  return useMutation({
    mutationFn: async (credentials: Credentials) => {
      const { data, error } = await getBackendClient().signInWithPassword(credentials)
      if (error) throw error
      if (data.user) await restoreUserAfterSignIn(data.user)
    },
  })
}

/** Creates an account. The new user is only signed in if the backend doesn't ask to confirm the email address first. */
export function useSignUp() {
  return useMutation({
    mutationFn: async ({ email, password }: Credentials) => {
      const { data, error } = await getBackendClient().signUp({
        email,
        password,
        options: { emailRedirectTo: CONFIRMED_EMAIL_URL },
      })
      if (error) throw error
      if (data.session) await restoreUserAfterSignIn(data.session.user)
      return { email }
    },
  })
}

/** Signs out and deletes the journal from this device. The account's other devices stay signed in. */
export function useSignOut() {
  const queryClient = useQueryClient()
  return useMutation({
    mutationFn: async () => {
      const { error } = await getBackendClient().signOut({ scope: 'local' })
      if (error) throw error
      throwIfFailed(await appState.clearAllAppData(), 'Failed to clear app data')
      queryClient.clear()
    },
  })
}
