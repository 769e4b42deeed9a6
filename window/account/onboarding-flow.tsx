/**
 * The onboarding of a new account. The main process stores the current step, so the user continues there after a
 * restart. Each step stores the next one before it calls `onComplete`.
 */

import { useNavigate } from '@tanstack/react-router'
import { useCallback, useEffect, useState } from 'react'
import { useTask } from '../state/use-task.ts'
import { Spinner } from '../ui/spinner.tsx'
import { DisplayNameStep } from './onboarding/display-name-step.tsx'
import { EmailUpdatesStep } from './onboarding/email-updates-step.tsx'
import { EncryptionSetupStep } from './onboarding/encryption-setup-step.tsx'
import { JournalReadyStep } from './onboarding/journal-ready-step.tsx'
import { designPreviewUser } from './onboarding/preview-samples.ts'
import { RecoveryKeyStep } from './onboarding/recovery-key-step.tsx'
import { OnboardingFrame } from './onboarding/step-layout.tsx'
import { nextOnboardingStep, type StepProps } from './onboarding/steps.ts'
import { SignOutButton, SignOutDialog, useSignOutConfirmation } from './unlock/sign-out.tsx'
import { UnlockForm } from './unlock/unlock-form.tsx'

interface Progress {
  step: string
  user: { user_id: string; email: string }
  /**
   * Whether the journal is open. All steps after the first one need an open journal, so the user must unlock it after a
   * restart.
   */
  isJournalOpen: boolean
  /** Whether the user already has a recovery phrase. It may have been created before a restart or on another device. */
  hasRecoveryKey: boolean
}

const FIRST_STEP = 'ENCRYPTION_SETUP'
const previewProgress: Progress = {
  step: FIRST_STEP,
  user: designPreviewUser,
  isJournalOpen: true,
  hasRecoveryKey: false,
}

/** With `preview`, the same steps are shown, but no step sends a request or stores anything. */
export function OnboardingFlow({ preview = false }: { preview?: boolean }) {
  const [progress, setProgress] = useState<Progress | null>(preview ? previewProgress : null)
  const [isLoading, setLoading] = useState(!preview)
  const [loadError, setLoadError] = useState<string>()
  // The user can sign out, for example after signing in with the wrong account or forgetting the password.
  const signOut = useSignOutConfirmation()

  const loadProgress = useCallback(async () => {
    try {
      setProgress(await readProgress())
      setLoadError(undefined)
    } catch (error) {
      console.error('Failed to load onboarding state:', error)
      setLoadError('Unable to load onboarding. Please restart Orvale and try again.')
    }
    setLoading(false)
  }, [])

  useEffect(() => {
    if (!preview) void loadProgress()
  }, [preview, loadProgress])

  const showNextStep = async () => {
    if (preview) setProgress((now) => now && { ...now, step: nextOnboardingStep(now.step) })
    else await loadProgress()
  }

  const canShowStep = !isLoading && progress !== null && loadError === undefined
  return (
    <OnboardingFrame action={!preview && <SignOutButton confirmation={signOut} />}>
      {isLoading && <LoadingStep />}
      {canShowStep && <CurrentStep progress={progress} preview={preview} onComplete={showNextStep} />}
      {!isLoading && !canShowStep && <LoadError>{loadError ?? 'Please restart Orvale and try again.'}</LoadError>}
      <SignOutDialog confirmation={signOut} />
    </OnboardingFrame>
  )
}

function LoadingStep() {
  return (
    <div className="grid min-h-72 place-items-center">
      <Spinner className="appear-late" />
    </div>
  )
}

function LoadError({ children }: { children: string }) {
  return (
    <div role="alert" className="text-center">
      <p className="font-book text-h2 text-ink">Unable to load onboarding</p>
      <p className="mt-1.5 text-lead text-ink-soft">{children}</p>
    </div>
  )
}

async function readProgress(): Promise<Progress | null> {
  const step = await appState.getOnboardingStep()
  const user = await appState.getOnboardingUserInfo()
  if (!step || !user) return null
  return {
    step,
    user,
    isJournalOpen: await database.isInitialized(),
    hasRecoveryKey: await appCrypto.hasRecoveryKey(),
  }
}

function CurrentStep({ progress, preview, onComplete }: StepProps & { progress: Progress }) {
  const { step, user, isJournalOpen, hasRecoveryKey } = progress
  if (!isJournalOpen && step !== FIRST_STEP) {
    return <UnlockForm userId={user.user_id} email={user.email} onSuccess={onComplete} />
  }
  switch (step) {
    case 'ENCRYPTION_SETUP':
      return <EncryptionSetupStep userId={user.user_id} email={user.email} onComplete={onComplete} preview={preview} />
    case 'RECOVERY_KEY_SETUP':
      return <RecoveryKeyStep hasRecoveryKey={hasRecoveryKey} onComplete={onComplete} preview={preview} />
    case 'DISPLAY_NAME_SETUP':
      return <DisplayNameStep onComplete={onComplete} preview={preview} />
    case 'EMAIL_MARKETING_CONSENT':
      return <EmailUpdatesStep email={user.email} onComplete={onComplete} preview={preview} />
    case 'ONBOARDING_COMPLETE':
      return <CompleteStep onComplete={onComplete} preview={preview} />
    default:
      return <p className="text-center text-lead text-ink-soft">Unknown onboarding step.</p>
  }
}

/** The last step, with the button that opens the journal. In the preview, the button shows the first step again. */
function CompleteStep({ onComplete, preview }: StepProps) {
  const navigate = useNavigate()
  const { isRunning, error, run } = useTask()

  const openJournal = () =>
    run(async () => {
      try {
        // Navigate first, so that the journal page is the first thing the user sees when the onboarding ends.
        await navigate({ to: '/journal', replace: true })
        const completed = await appState.completeOnboarding()
        if (!completed.success) throw new Error(completed.error)
      } catch (failure) {
        console.error('Failed to complete onboarding:', failure)
        return 'Could not open your journal. Please try again.'
      }
    })

  return <JournalReadyStep onWrite={preview ? onComplete : openJournal} isCompleting={isRunning} error={error} />
}
