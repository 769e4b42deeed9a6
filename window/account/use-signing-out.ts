import { errorText } from '#shared/error-text.ts'
import { useTask } from '../state/use-task.ts'
import { useSignOut } from './session/account-mutations.ts'

/** Signing out behind a button. */
export function useSigningOut() {
  const { mutateAsync: signOut } = useSignOut()
  const { run, ...task } = useTask()
  const leave = () =>
    run(async () => {
      try {
        await signOut()
      } catch (error) {
        console.error('Failed to sign out:', error)
        return errorText(error, 'Orvale could not sign out. Please try again.')
      }
    })
  return { ...task, leave }
}
