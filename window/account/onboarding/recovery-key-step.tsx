import { Check, Copy } from 'lucide-react'
import { useEffect, useId, useState } from 'react'
import { Button } from '../../ui/button.tsx'
import { Checkbox } from '../../ui/checkbox.tsx'
import { useEncryptionActions } from '../encryption-actions.ts'
import { FormError, SubmitButton } from '../form-parts.tsx'
import { useTask } from '../use-task.ts'
import { samplePhrase } from './preview-samples.ts'
import { OnboardingStepLayout } from './step-layout.tsx'
import { advanceTo, type StepProps } from './steps.ts'

export function RecoveryKeyStep({ onComplete, preview }: StepProps) {
  const { hasRecoveryKey, generateRecoveryKey, regenerateRecoveryKey } = useEncryptionActions()
  const [phrase, setPhrase] = useState<string>()
  const creating = useTask()
  const continuing = useTask()

  const create = () =>
    creating.run(async () => {
      if (preview) return void setPhrase(samplePhrase)
      // One may be left from before a restart, when nobody had written it down yet.
      const created = (await hasRecoveryKey()) ? await regenerateRecoveryKey() : await generateRecoveryKey()
      if (!created.success) return created.error || 'Could not create a recovery key.'
      setPhrase(created.recoveryKey)
    })

  const goOn = () =>
    continuing.run(async () => {
      creating.setError(undefined)
      try {
        if (!preview) await advanceTo('DISPLAY_NAME_SETUP')
        await onComplete()
      } catch {
        return 'Could not continue. Please try again.'
      }
    })

  if (phrase)
    return <SaveRecoveryKey phrase={phrase} isBusy={continuing.isRunning} error={continuing.error} onContinue={goOn} />

  const isBusy = creating.isRunning || continuing.isRunning
  return (
    <OnboardingStepLayout
      step="RECOVERY_KEY_SETUP"
      title="Create a recovery key"
      description="Use a recovery key to restore access if you forget your encryption password. You can also do this later in Settings."
    >
      <div className="mt-8 grid gap-2">
        <FormError className="mb-2">{creating.error ?? continuing.error}</FormError>
        <SubmitButton type="button" disabled={isBusy} onClick={create}>
          {creating.isRunning ? 'Creating recovery key…' : 'Create recovery key'}
        </SubmitButton>
        <Button variant="ghost" size="xl" disabled={isBusy} onClick={goOn}>
          I’ll do this later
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
      <RecoveryWords words={phrase.trim().split(/\s+/)} />
      <div className="mt-3 flex justify-center">
        <CopyButton text={phrase} onError={setCopyError} />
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

/** Read downwards, as one writes them on paper. */
function RecoveryWords({ words }: { words: string[] }) {
  return (
    <ol
      aria-label="Recovery key"
      className="mt-7 grid select-text grid-flow-col grid-cols-2 grid-rows-12 gap-x-6 rounded-card bg-well px-5 py-4 sm:grid-cols-3 sm:grid-rows-8"
    >
      {words.map((word, index) => (
        <li key={index} className="flex items-baseline gap-2.5 py-1.5 font-code text-ui text-ink">
          <span className="w-5 select-none text-right text-note text-ink-faint">{index + 1}</span>
          {word}
        </li>
      ))}
    </ol>
  )
}

const COPIED_MS = 1800

function CopyButton({ text, onError }: { text: string; onError: (error: string | undefined) => void }) {
  const [copies, setCopies] = useState(0)
  const [isCopied, setCopied] = useState(false)

  // Each copy starts the time anew.
  useEffect(() => {
    const timer = setTimeout(() => setCopied(false), COPIED_MS)
    return () => clearTimeout(timer)
  }, [copies])

  async function copy() {
    try {
      await navigator.clipboard.writeText(text)
      onError(undefined)
      setCopied(true)
      setCopies(copies + 1)
    } catch {
      onError('Could not copy the recovery key. Please write it down instead.')
    }
  }

  return (
    <Button variant="ghost" onClick={copy}>
      {isCopied ? <Check /> : <Copy />}
      <span aria-live="polite">{isCopied ? 'Copied' : 'Copy recovery key'}</span>
    </Button>
  )
}
