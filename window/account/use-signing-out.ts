import { errorText } from '#shared/error-text.ts'
import { useTask } from '../state/use-task.ts'
import { useSignOut } from './session/account-mutations.ts'

/** Returns a function that signs the user out, whether this is running, and the error message if it has failed. */
export function useSigningOut() {
  const { mutateAsync: signOut } = useSignOut()
  const { run, ...task } = useTask()
  return {
    ...task,
    leave: () =>
      run(async () => {
        try {
          await signOut()
        } catch (error) {
          console.error('Failed to sign out:', error)
          return errorText(error, 'Orvale could not sign out. Please try again.')
        }
      }),
  }
}
