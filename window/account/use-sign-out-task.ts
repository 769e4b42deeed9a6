import { getErrorMessage } from '#shared/error-message.ts'
import { useTask } from '../state/use-task.ts'
import { useSignOut } from './session/account-mutations.ts'

/**
 * Returns a function that signs the user out, whether the sign-out is still running, and an error message if it has
 * failed.
 */
export function useSignOutTask() {
  const { mutateAsync: signOut } = useSignOut()
  const { run, ...task } = useTask()
  return {
    ...task,
    startSignOut: () =>
      run(async () => {
        try {
          await signOut()
        } catch (error) {
          console.error('Failed to sign out:', error)
          return getErrorMessage(error, 'Orvale could not sign out. Please try again.')
        }
      }),
  }
}
