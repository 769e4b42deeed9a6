import { useId, useState } from 'react'
import { useTask } from '../../state/use-task.ts'
import { Button } from '../../ui/button.tsx'
import { Checkbox } from '../../ui/checkbox.tsx'
import { useEncryptionActions } from '../encryption-actions.ts'
import { FormError, SubmitButton } from '../form-parts.tsx'
import { CopyWordsButton, RecoveryWords } from '../recovery-words.tsx'
import { SignInAgainAlert } from '../unlock/sign-in-again.tsx'
import { sampleRecoveryPhrase } from './preview-samples.ts'
import { OnboardingStepLayout } from './step-layout.tsx'
import { type StepProps, saveOnboardingStep } from './steps.ts'

export function RecoveryKeyStep({ hasRecoveryKey, onComplete, preview }: StepProps & { hasRecoveryKey: boolean }) {
  const { generateRecoveryKey, regenerateRecoveryKey } = useEncryptionActions()
  const [phrase, setPhrase] = useState<string>()
  const creating = useTask()
  const continuing = useTask()

  const createPhrase = () =>
    creating.run(async () => {
      if (preview) return void setPhrase(sampleRecoveryPhrase)
      const result = await (hasRecoveryKey ? regenerateRecoveryKey() : generateRecoveryKey())
      if (result.success) return void setPhrase(result.recoveryKey)
      // Creating a recovery key fails if another device has already created one. `onComplete` loads the progress again,
      // so that the user can keep that key.
      await onComplete()
      return result.error || 'Could not create a recovery key.'
    })

  const continueOnboarding = () =>
    continuing.run(async () => {
      creating.setError(undefined)
      try {
        if (!preview) await saveOnboardingStep('DISPLAY_NAME_SETUP')
        await onComplete()
      } catch {
        return 'Could not continue. Please try again.'
      }
    })

  if (phrase)
    return (
      <SaveRecoveryKey
        phrase={phrase}
        isBusy={continuing.isRunning}
        error={continuing.error}
        onContinue={continueOnboarding}
      />
    )

  const isBusy = creating.isRunning || continuing.isRunning
  return (
    <OnboardingStepLayout
      step="RECOVERY_KEY_SETUP"
      title="Create a recovery key"
      description={
        hasRecoveryKey
          ? 'This account already has a recovery key. If you create a new one, the old one will stop working immediately.'
          : 'Use a recovery key to restore access if you forget your encryption password. You can also do this later in Settings.'
      }
    >
      <div className="mt-8 grid gap-2">
        <FormError className="mb-2">{creating.error ?? continuing.error}</FormError>
        {creating.error && (
          <SignInAgainAlert>
            A recovery key can only be created while you are signed in to your account.
          </SignInAgainAlert>
        )}
        <SubmitButton type="button" disabled={isBusy} onClick={createPhrase}>
          {creating.isRunning ? 'Creating recovery key…' : 'Create recovery key'}
        </SubmitButton>
        <Button variant="ghost" size="xl" disabled={isBusy} onClick={continueOnboarding}>
          {hasRecoveryKey ? 'Keep the old one' : 'I’ll do this later'}
        </Button>
      </div>
    </OnboardingStepLayout>
  )
}

interface SaveRecoveryKeyProps {
  phrase: string
  isBusy: boolean
  error: string | undefined
  onContinue: () => void
}

function SaveRecoveryKey({ phrase, isBusy, error, onContinue }: SaveRecoveryKeyProps) {
  const [isSaved, setSaved] = useState(false)
  const [copyError, setCopyError] = useState<string>()
  const labelId = useId()
  return (
    <OnboardingStepLayout
      step="RECOVERY_KEY_SETUP"
      title="Save your recovery key"
      description="These 24 words are shown once. Store them somewhere safe."
    >
      <RecoveryWords phrase={phrase} className="mt-7" />
      <div className="mt-3 flex justify-center">
        <CopyWordsButton
          phrase={phrase}
          label="Copy recovery key"
          onError={(failure) =>
            setCopyError(failure && 'Could not copy the recovery key. Please write it down instead.')
          }
        />
      </div>
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the checkbox inside is the control. */}
      <label className="mt-5 flex gap-3 text-ui text-ink">
        <Checkbox className="mt-px" aria-labelledby={labelId} checked={isSaved} onCheckedChange={setSaved} />
        <span id={labelId}>
          I have saved these words somewhere safe. I understand Orvale cannot show me this recovery key again.
        </span>
      </label>
      <FormError className="mt-5">{error ?? copyError}</FormError>
      <SubmitButton type="button" className="mt-6" disabled={!isSaved || isBusy} onClick={onContinue}>
        Continue
      </SubmitButton>
    </OnboardingStepLayout>
  )
}
