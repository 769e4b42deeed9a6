import { useMutation } from '@tanstack/react-query'
import { type FormEvent, useState } from 'react'
import { getErrorMessage } from '#shared/error-message.ts'
import { requestDatabaseInit } from '../../data/database-api.ts'
import { useTask } from '../../state/use-task.ts'
import { PASSWORD_MIN_LENGTH } from '../account-schemas.ts'
import { FormError, PasswordField, SubmitButton } from '../form-parts.tsx'
import { throwIfFailed } from '../session/restore-user.ts'
import { OnboardingStepLayout } from './step-layout.tsx'
import { type StepProps, saveOnboardingStep } from './steps.ts'

interface EncryptionSetupStepProps extends StepProps {
  userId: string
  email: string
}

export function EncryptionSetupStep({ userId, email, onComplete, preview }: EncryptionSetupStepProps) {
  const [password, setPassword] = useState('')
  const [confirmation, setConfirmation] = useState('')
  const { isRunning, error, setError, run } = useTask()
  const { mutateAsync: setUpEncryption } = useEncryptionSetup()

  function submit(event: FormEvent) {
    event.preventDefault()
    if (password.length < PASSWORD_MIN_LENGTH) return setError('Password must be at least 8 characters')
    if (password !== confirmation) return setError('Passwords do not match')
    void run(async () => {
      try {
        if (!preview) await setUpEncryption({ userId, email, password })
        await onComplete()
      } catch (failure) {
        return getErrorMessage(failure, 'Setup failed')
      }
    })
  }

  return (
    <OnboardingStepLayout
      step="ENCRYPTION_SETUP"
      title="Protect your journal"
      description="Choose an encryption password to protect your journal. Orvale cannot reset it, so choose one you’ll remember."
    >
      <form onSubmit={submit} className="mt-8 grid gap-4">
        <PasswordField
          label="Encryption password"
          noun="encryption password"
          placeholder="At least 8 characters"
          autoComplete="new-password"
          minLength={PASSWORD_MIN_LENGTH}
          autoFocus
          value={password}
          onChange={(event) => {
            setPassword(event.target.value)
            setError(undefined)
          }}
        />
        <PasswordField
          label="Confirm encryption password"
          noun="confirmed encryption password"
          placeholder="Enter it again"
          autoComplete="new-password"
          value={confirmation}
          onChange={(event) => {
            setConfirmation(event.target.value)
            setError(undefined)
          }}
        />
        <FormError>{error}</FormError>
        <SubmitButton className="mt-2" disabled={isRunning}>
          {isRunning ? 'Setting up…' : 'Continue'}
        </SubmitButton>
      </form>
    </OnboardingStepLayout>
  )
}

/**
 * Sets up the encryption and creates the journal. After a failure, call it again with the same password: it continues
 * where it stopped.
 */
export function useEncryptionSetup() {
  return useMutation({
    mutationFn: async (account: { userId: string; email: string; password: string }) => {
      throwIfFailed(await appCrypto.setup(account), 'Failed to setup encryption')
      throwIfFailed(await requestDatabaseInit(), 'Failed to initialize local database')
      await saveOnboardingStep('RECOVERY_KEY_SETUP')
    },
  })
}
