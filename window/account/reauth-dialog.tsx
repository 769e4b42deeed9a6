import { zodResolver } from '@hookform/resolvers/zod'
import { useEffect, useState } from 'react'
import { useForm } from 'react-hook-form'
import { getErrorMessage } from '#shared/error-message.ts'
import { useAppStore } from '../state/app-store.ts'
import { useTask } from '../state/use-task.ts'
import { Button } from '../ui/button.tsx'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../ui/dialog.tsx'
import { Form } from '../ui/form.tsx'
import { PasswordInput } from '../ui/password-input.tsx'
import { reauthSchema } from './account-schemas.ts'
import { FormError, LabeledField } from './form-parts.tsx'
import { GoogleButton } from './google-button.tsx'
import { REAUTH_OPEN_EVENT } from './open-reauth.ts'
import { endSession, getBackendClient } from './session/backend-client.ts'

const WRONG_ACCOUNT_MESSAGE =
  'This account does not match the journal on this device. Sign in with the original account.'

/**
 * The dialog in which a user signs in again after the session has ended. It opens over the journal or the lock screen.
 */
export function ReauthDialog() {
  const user = useAppStore((store) => store.user)
  const isLocked = useAppStore((store) => store.appState === 'APP_LOCKED')
  const [isOpen, setOpen] = useState(false)
  const form = useForm({ resolver: zodResolver(reauthSchema), defaultValues: { password: '' } })
  const { isRunning, error, setError, run } = useTask()

  const { reset } = form
  useEffect(() => {
    const openDialog = () => {
      setError(undefined)
      reset()
      setOpen(true)
    }
    window.addEventListener(REAUTH_OPEN_EVENT, openDialog)
    return () => window.removeEventListener(REAUTH_OPEN_EVENT, openDialog)
  }, [reset, setError])

  // A sign-in with Google ends outside this dialog, with a deep link. So the dialog waits for the new session, and then
  // closes.
  useEffect(() => {
    const { subscription } = getBackendClient().onAuthStateChange((event, session) => {
      if (event !== 'SIGNED_IN' || !session) return
      if (session.user.id === user?.id) setOpen(false)
      else setError(WRONG_ACCOUNT_MESSAGE)
    }).data
    return () => subscription.unsubscribe()
  }, [user?.id, setError])

  const submit = ({ password }: { password: string }) =>
    run(async () => {
      if (!user) return 'No user info available. Please restart the app.'
      try {
        return await signInOrGetError(user, password)
      } catch (failure) {
        return getErrorMessage(failure, 'Sign in failed')
      }
    })

  return (
    <Dialog open={isOpen} onOpenChange={setOpen}>
      <DialogContent className="max-w-sm">
        <DialogHeader>
          <DialogTitle>Sign in again</DialogTitle>
          <DialogDescription>
            {isLocked
              ? 'Your session expired. Sign in with the password of your account, not with your encryption password.'
              : 'Your session expired. Sign in to resume sync and AI analysis. Use the password of your account, not your encryption password.'}
          </DialogDescription>
        </DialogHeader>
        <Form {...form}>
          <form noValidate onSubmit={form.handleSubmit(submit)} className="grid gap-4">
            {user && (
              <p className="wrap-anywhere text-ink-soft">
                Signing in as <strong className="font-medium text-ink">{user.email}</strong>
              </p>
            )}
            <GoogleButton disabled={isRunning} onStart={() => setError(undefined)} />
            <LabeledField name="password" label="Password">
              <PasswordInput
                autoComplete="current-password"
                placeholder="Enter your password"
                tabToToggle={false}
                autoFocus
              />
            </LabeledField>
            <FormError>{error}</FormError>
            <DialogFooter>
              <Button variant="ghost" disabled={isRunning} onClick={() => setOpen(false)}>
                Cancel
              </Button>
              <Button type="submit" disabled={isRunning}>
                {isRunning ? 'Signing in...' : 'Sign in'}
              </Button>
            </DialogFooter>
          </form>
        </Form>
      </DialogContent>
    </Dialog>
  )
}

async function signInOrGetError(owner: { id: string; email: string }, password: string): Promise<string | undefined> {
  const backend = getBackendClient()
  const { data, error } = await backend.signInWithPassword({ email: owner.email, password })
  if (error) return getErrorMessage(error, 'Sign in failed')
  if (data.user.id === owner.id) return
  // The email address now belongs to another account, which must not get access to this journal.
  await endSession()
  return WRONG_ACCOUNT_MESSAGE
}
