/** Signing up, in and out. No screen navigates afterwards: the app state changes, and with it what the window shows. */

import { useMutation, useQueryClient } from '@tanstack/react-query'
import { CONFIRMED_EMAIL_URL, getBackendClient } from './backend-client.ts'
import { restoreUserAfterSignIn, throwFailure } from './restore-user.ts'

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

/** Nobody is signed in afterwards, unless the backend asks nobody to confirm an address. */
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

/** Leaves this device without the journal. The account's other devices stay signed in. */
export function useSignOut() {
  const queryClient = useQueryClient()
  return useMutation({
    mutationFn: async () => {
      const { error } = await getBackendClient().signOut({ scope: 'local' })
      if (error) throw error
      throwFailure(await appState.clearAllAppData(), 'Failed to clear app data')
      queryClient.clear()
    },
  })
}
