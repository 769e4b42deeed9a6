import { zodResolver } from '@hookform/resolvers/zod'
import { useEffect, useState } from 'react'
import { useForm } from 'react-hook-form'
import { errorText } from '#shared/error-text.ts'
import { useAppStore } from '../state/app-store.ts'
import { useTask } from '../state/use-task.ts'
import { Button } from '../ui/button.tsx'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../ui/dialog.tsx'
import { Form } from '../ui/form.tsx'
import { PasswordInput } from '../ui/password-input.tsx'
import { reauthSchema } from './account-schemas.ts'
import { FormEntry, FormError } from './form-parts.tsx'
import { GoogleButton } from './google-button.tsx'
import { REAUTH_OPEN_EVENT } from './open-reauth.ts'
import { dropSession, getBackendClient } from './session/backend-client.ts'

const ANOTHER_ACCOUNT = 'This account does not match the journal on this device. Sign in with the original account.'

/** Lets a user whose session has ended sign in again beside the journal, open or locked. */
export function ReauthDialog() {
  const user = useAppStore((store) => store.user)
  const isLocked = useAppStore((store) => store.appState === 'APP_LOCKED')
  const [isOpen, setOpen] = useState(false)
  const form = useForm({ resolver: zodResolver(reauthSchema), defaultValues: { password: '' } })
  const { isRunning, error, setError, run } = useTask()

  const { reset } = form
  useEffect(() => {
    const open = () => {
      setError(undefined)
      reset()
      setOpen(true)
    }
    window.addEventListener(REAUTH_OPEN_EVENT, open)
    return () => window.removeEventListener(REAUTH_OPEN_EVENT, open)
  }, [reset, setError])

  // Whoever signs in with Google comes back by a link.
  useEffect(() => {
    const { subscription } = getBackendClient().onAuthStateChange((event, session) => {
      if (event !== 'SIGNED_IN' || !session) return
      if (session.user.id === user?.id) setOpen(false)
      else setError(ANOTHER_ACCOUNT)
    }).data
    return () => subscription.unsubscribe()
  }, [user?.id, setError])

  const submit = ({ password }: { password: string }) =>
    run(async () => {
      if (!user) return 'No user info available. Please restart the app.'
      try {
        return await signInAgain(user, password)
      } catch (thrown) {
        return errorText(thrown, 'Sign in failed')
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
            <FormEntry name="password" label="Password">
              <PasswordInput
                autoComplete="current-password"
                placeholder="Enter your password"
                tabToToggle={false}
                autoFocus
              />
            </FormEntry>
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

/** The session bridge hands the new session on. Answers why it did not work. */
async function signInAgain(owner: { id: string; email: string }, password: string): Promise<string | undefined> {
  const backend = getBackendClient()
  const { data, error } = await backend.signInWithPassword({ email: owner.email, password })
  if (error) return errorText(error, 'Sign in failed')
  if (data.user.id === owner.id) return
  // The address now belongs to another account, which must never be given this journal.
  await dropSession()
  return ANOTHER_ACCOUNT
}
