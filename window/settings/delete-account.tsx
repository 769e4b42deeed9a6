import { useState } from 'react'
import { getErrorMessage } from '#shared/error-message.ts'
import { useSignOut } from '../account/session/account-mutations.ts'
import { backendConfig, fetchFromBackend, getBackendAuthHeaders } from '../account/session/backend-client.ts'
import { useTask } from '../state/use-task.ts'
import { Button } from '../ui/button.tsx'
import { Input } from '../ui/input.tsx'
import { Label } from '../ui/label.tsx'
import { DialogPasswordField, FormDialog } from './form-dialog.tsx'
import { SettingsRow } from './settings-group.tsx'

const CONFIRMATION = 'DELETE'
const DELETION_FAILED = 'Failed to delete account'

interface DeleteAccountProps {
  isSignedIn: boolean
  isDisabled: boolean
}

/** Deletes the account after the user has typed "DELETE" and then the encryption password. */
export function DeleteAccount({ isSignedIn, isDisabled }: DeleteAccountProps) {
  const { mutateAsync: signOut } = useSignOut()
  const [isOpen, setOpen] = useState(false)
  const [step, setStep] = useState<'confirm' | 'password'>('confirm')
  const [typedConfirmation, setTypedConfirmation] = useState('')
  const [password, setPassword] = useState('')
  const { isRunning, error, setError, run } = useTask()

  const dialogProps = {
    open: isOpen,
    error,
    isBusy: isRunning,
    variant: 'destructive',
    onClose: () => setOpen(false),
    onClosed: () => {
      setStep('confirm')
      setTypedConfirmation('')
      setPassword('')
      setError(undefined)
    },
  } as const
  const showStep = (nextStep: typeof step) => {
    setError(undefined)
    setStep(nextStep)
  }

  const deleteAccount = () =>
    run(async () => {
      if (!isSignedIn) return 'Not signed in.'
      try {
        const passwordError = await unlockOrGetError(password)
        if (passwordError) return passwordError
        await deleteRemoteAccount()
        await signOut()
        location.hash = '#/'
        location.reload()
      } catch (failure) {
        return getErrorMessage(failure, DELETION_FAILED)
      }
    })

  return (
    <SettingsRow
      title="Delete Account"
      description="Permanently delete your account and all journal data. This action cannot be undone."
    >
      <Button variant="destructive" disabled={isDisabled} onClick={() => setOpen(true)}>
        Delete account
      </Button>
      {step === 'confirm' ? (
        <FormDialog
          {...dialogProps}
          title="Delete Account"
          description="This will permanently delete your account and all associated data. This action cannot be undone."
          action="Continue"
          onSubmit={() =>
            typedConfirmation === CONFIRMATION ? showStep('password') : setError('Please type DELETE to continue.')
          }
        >
          <div>
            <p className="font-medium">Are you absolutely sure?</p>
            <p className="mt-0.5 text-ink-soft">Type DELETE to confirm you understand this is permanent.</p>
          </div>
          <Label className="grid gap-1.5">
            Type DELETE to continue
            <Input
              value={typedConfirmation}
              onChange={(event) => setTypedConfirmation(event.target.value)}
              placeholder={CONFIRMATION}
              autoComplete="off"
              spellCheck={false}
            />
          </Label>
        </FormDialog>
      ) : (
        <FormDialog
          {...dialogProps}
          title="Verify Encryption Password"
          description="Enter your encryption password to prove your identity. We cannot recover this password for you."
          action="Delete my account"
          busyAction="Deleting..."
          canSubmit={password !== ''}
          back={{ label: 'Back', run: () => showStep('confirm') }}
          onSubmit={() => void deleteAccount()}
        >
          <div>
            <p className="font-medium">Why this step?</p>
            <p className="mt-0.5 text-ink-soft">
              Only someone who knows your encryption password can delete your account.
            </p>
          </div>
          <DialogPasswordField
            autoFocus
            label="Encryption password"
            placeholder="Enter your encryption password"
            autoComplete="current-password"
            value={password}
            onChange={(event) => setPassword(event.target.value)}
          />
        </FormDialog>
      )}
    </SettingsRow>
  )
}

/**
 * Returns an error message if the encryption password is wrong or can't be checked. Loads the key from the backend
 * first, because the password may have been changed on another device.
 */
async function unlockOrGetError(password: string): Promise<string | undefined> {
  if (!(await appState.hasUserCache()))
    return 'Encryption keys not available on this device. Please unlock once while online before deleting.'
  const { success, error } = await appCrypto.unlock({ password, refreshFromRemote: true })
  if (success) return undefined
  return error || 'Incorrect encryption password'
}

/** Milliseconds to wait for the backend, which may have to delete thousands of images. */
const DELETION_TIMEOUT_MS = 60_000

async function deleteRemoteAccount(): Promise<void> {
  const response = await fetchFromBackend(
    DELETION_TIMEOUT_MS,
    `${backendConfig.supabase.url}/functions/v1/delete-account`,
    {
      method: 'DELETE',
      headers: await getBackendAuthHeaders(),
    },
  )
  if (response.ok) return
  const responseBody = await response.json().catch(() => null)
  const errorMessage = responseBody?.error
  throw new Error(typeof errorMessage === 'string' && errorMessage ? errorMessage : DELETION_FAILED)
}
