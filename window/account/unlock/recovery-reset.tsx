import { ArrowLeft, KeyRound, ShieldCheck } from 'lucide-react'
import { type FormEvent, useId, useState } from 'react'
import { parseRecoveryPhrase } from '#shared/recovery-phrase.ts'
import { useTask } from '../../state/use-task.ts'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import { fieldClassName } from '../../ui/input.tsx'
import { Label } from '../../ui/label.tsx'
import { PASSWORD_MIN_LENGTH } from '../account-schemas.ts'
import { useEncryptionActions } from '../encryption-actions.ts'
import { FormError, PasswordField, ScreenHeading, ScreenIcon, SubmitButton } from '../form-parts.tsx'
import { SignInAgainAlert, useSessionHasEnded } from './sign-in-again.tsx'

const PHRASE_WORD_COUNT = 24

/** Lets the user set a new password with the recovery phrase. Everything typed is forgotten when the user goes back. */
export function RecoveryReset({ onBack, onSuccess }: { onBack: () => void; onSuccess: () => unknown }) {
  const { resetPasswordWithRecoveryKey } = useEncryptionActions()
  const fieldId = useId()
  const [view, setView] = useState<'phrase' | 'password'>('phrase')
  const [phrase, setPhrase] = useState('')
  const [password, setPassword] = useState('')
  const [confirmation, setConfirmation] = useState('')
  const { isRunning, error, setError, run } = useTask()
  const hasSessionEnded = useSessionHasEnded()

  function submitPhrase(event: FormEvent) {
    event.preventDefault()
    const words = parseRecoveryPhrase(phrase)
    if (words.length === 0) return setError('Enter your recovery key to continue.')
    if (words.length !== PHRASE_WORD_COUNT) return setError('Your recovery key must contain all 24 words.')
    setError(undefined)
    setView('password')
  }

  function submitPassword(event: FormEvent) {
    event.preventDefault()
    if (password.length < PASSWORD_MIN_LENGTH) return setError('Your new password must be at least 8 characters.')
    if (password !== confirmation) return setError('The passwords do not match.')
    void run(async () => {
      const reset = await resetPasswordWithRecoveryKey(phrase, password)
      if (!reset.success) {
        const isPhraseWrong = reset.error.toLowerCase().includes('invalid recovery key')
        if (isPhraseWrong) setView('phrase')
        return reset.error || 'Orvale could not reset your password.'
      }
      await onSuccess()
    })
  }

  function updateField(setText: (text: string) => void, text: string) {
    setText(text)
    setError(undefined)
  }

  const signInAgainAlert = (
    <SignInAgainAlert>
      Your session has expired, and a new password can only be set while you are signed in.
    </SignInAgainAlert>
  )

  const backButton = (
    <Button variant="ghost" size="xl" disabled={isRunning} onClick={onBack}>
      <ArrowLeft />
      Back to password unlock
    </Button>
  )

  if (view === 'phrase') {
    return (
      <>
        <ScreenIcon>
          <KeyRound />
        </ScreenIcon>
        <ScreenHeading title="Recover your journal">
          Enter the 24-word recovery phrase you saved during setup.
        </ScreenHeading>
        <form onSubmit={submitPhrase} className="mt-7 grid gap-5">
          <div className="grid gap-1.5">
            <Label htmlFor={fieldId}>Recovery key</Label>
            <textarea
              id={fieldId}
              className={cn(fieldClassName, 'min-h-28 resize-none px-3 py-2.5 font-code leading-6 focus:bg-raised')}
              placeholder="Enter all 24 words, separated by spaces"
              autoCapitalize="none"
              autoCorrect="off"
              autoComplete="off"
              spellCheck={false}
              // biome-ignore lint/a11y/noAutofocus: the user opens this view to fill in this field.
              autoFocus
              required
              aria-invalid={error !== undefined}
              value={phrase}
              onChange={(event) => updateField(setPhrase, event.target.value)}
            />
          </div>
          <FormError>{error}</FormError>
          {signInAgainAlert}
          <div className="grid gap-2">
            <SubmitButton>Continue</SubmitButton>
            {backButton}
          </div>
        </form>
      </>
    )
  }

  return (
    <>
      <ScreenIcon>
        <ShieldCheck />
      </ScreenIcon>
      <ScreenHeading title="Create a new password">Choose a new encryption password for this journal.</ScreenHeading>
      <form onSubmit={submitPassword} className="mt-7 grid gap-4">
        <PasswordField
          label="New password"
          noun="new password"
          placeholder="At least 8 characters"
          autoComplete="new-password"
          minLength={PASSWORD_MIN_LENGTH}
          autoFocus
          value={password}
          onChange={(event) => updateField(setPassword, event.target.value)}
        />
        <PasswordField
          label="Confirm new password"
          noun="confirmed password"
          placeholder="Enter it again"
          autoComplete="new-password"
          value={confirmation}
          onChange={(event) => updateField(setConfirmation, event.target.value)}
        />
        <FormError>{error}</FormError>
        {signInAgainAlert}
        <div className="mt-2 grid gap-2">
          <SubmitButton disabled={isRunning || hasSessionEnded}>
            {isRunning ? 'Resetting…' : 'Reset password and unlock'}
          </SubmitButton>
          {backButton}
        </div>
      </form>
    </>
  )
}
