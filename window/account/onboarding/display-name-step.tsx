import { type FormEvent, useId, useState } from 'react'
import { collapseLineBreaks, DISPLAY_NAME_MAX_LENGTH } from '#shared/settings.ts'
import { useSettings } from '../../data/settings.ts'
import { useTask } from '../../state/use-task.ts'
import { Input } from '../../ui/input.tsx'
import { Label } from '../../ui/label.tsx'
import { FormError, largeFieldClass, SubmitButton } from '../form-parts.tsx'
import { OnboardingStepLayout } from './step-layout.tsx'
import { type StepProps, saveOnboardingStep } from './steps.ts'

export function DisplayNameStep({ onComplete, preview }: StepProps) {
  const fieldId = useId()
  const [typedName, setTyped] = useState('')
  const { updateSettings } = useSettings({ enabled: !preview })
  const { isRunning, error, setError, run } = useTask()
  const name = collapseLineBreaks(typedName)
  const isShortEnough = name.length <= DISPLAY_NAME_MAX_LENGTH

  function submit(event: FormEvent) {
    event.preventDefault()
    if (!isShortEnough) return
    void run(async () => {
      try {
        if (!preview) {
          if (name) await updateSettings({ display_name: name })
          await saveOnboardingStep('EMAIL_MARKETING_CONSENT')
        }
        await onComplete()
      } catch (failure) {
        console.error('Failed to save display name:', failure)
        return 'Could not save your name. Please try again.'
      }
    })
  }

  return (
    <OnboardingStepLayout
      step="DISPLAY_NAME_SETUP"
      title="Make it yours"
      description="Add an optional name or nickname for your greeting. You can change it later."
    >
      <form onSubmit={submit} className="mt-8 grid gap-4">
        <div className="grid gap-1.5">
          <Label htmlFor={fieldId}>Name or nickname (optional)</Label>
          <Input
            id={fieldId}
            className={largeFieldClass}
            placeholder="Your name"
            autoComplete="name"
            maxLength={DISPLAY_NAME_MAX_LENGTH}
            autoFocus
            disabled={isRunning}
            value={typedName}
            onChange={(event) => {
              setTyped(event.target.value)
              setError(undefined)
            }}
          />
        </div>
        <FormError>{error}</FormError>
        <SubmitButton className="mt-2" disabled={!isShortEnough || isRunning}>
          {isRunning ? 'Saving…' : 'Continue'}
        </SubmitButton>
      </form>
    </OnboardingStepLayout>
  )
}
