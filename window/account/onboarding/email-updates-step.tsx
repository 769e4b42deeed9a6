import { useState } from 'react'
import { useTask } from '../../state/use-task.ts'
import { Button } from '../../ui/button.tsx'
import { FormError, SubmitButton } from '../form-parts.tsx'
import { backendConfig, fetchFromBackend, getBackendAuthHeaders } from '../session/backend-client.ts'
import { OnboardingStepLayout } from './step-layout.tsx'
import { type StepProps, saveOnboardingStep } from './steps.ts'

export function EmailUpdatesStep({ email, onComplete, preview }: StepProps & { email: string }) {
  const { isRunning, error, run } = useTask()
  const [wantsUpdates, setWantsUpdates] = useState(false)

  const continueOnboarding = (subscribes: boolean) =>
    run(async () => {
      setWantsUpdates(subscribes)
      try {
        if (!preview) {
          if (subscribes) await subscribeToUpdates(email)
          await saveOnboardingStep('ONBOARDING_COMPLETE')
        }
        await onComplete()
      } catch {
        return 'Could not continue. Please try again.'
      }
    })

  return (
    <OnboardingStepLayout
      step="EMAIL_MARKETING_CONSENT"
      title="Stay in the loop"
      description="Receive occasional product updates and journaling tips. Your journal content is never included."
    >
      <div className="mt-8 grid gap-2">
        <FormError className="mb-2">{error}</FormError>
        <SubmitButton type="button" disabled={isRunning} onClick={() => continueOnboarding(true)}>
          {isRunning && wantsUpdates ? 'Continuing…' : 'Yes, send me updates'}
        </SubmitButton>
        <Button variant="ghost" size="xl" disabled={isRunning} onClick={() => continueOnboarding(false)}>
          No thanks
        </Button>
      </div>
    </OnboardingStepLayout>
  )
}

const SUBSCRIBE_TIMEOUT_MS = 10_000

/**
 * Subscribes the user to product updates. A failure is only logged, because it is no reason to interrupt the
 * onboarding.
 */
async function subscribeToUpdates(email: string): Promise<void> {
  try {
    const url = `${backendConfig.supabase.url}/functions/v1/resend-create-contact`
    const response = await fetchFromBackend(SUBSCRIBE_TIMEOUT_MS, url, {
      method: 'POST',
      headers: await getBackendAuthHeaders(),
      body: JSON.stringify({ email }),
    })
    if (!response.ok) throw new Error(`Status ${response.status}`)
  } catch (error) {
    console.error('Failed to subscribe to updates:', error)
  }
}
