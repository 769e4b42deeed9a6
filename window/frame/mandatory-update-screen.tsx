/*
 * Chooses the texts and buttons of an update that the user is given no way to skip. An `error`
 * takes precedence over the status: it replaces the progress text and brings up the buttons to
 * retry or quit. Without an error there are no buttons.
 */
import { useState } from 'react'
import type { AppUpdateState } from '#shared/app-update.ts'
import { Button } from '../ui/button.tsx'
import { getShellApi } from './platform.ts'
import { UpdateScreen } from './update-screen.tsx'

interface MandatoryUpdateScreenProps {
  state: AppUpdateState
  /** Tries the update again. Resolves to whether a download or an installation has started. */
  onRetry: () => Promise<boolean>
}

export function MandatoryUpdateScreen({ state: { status, error }, onRetry }: MandatoryUpdateScreenProps) {
  const [isRetrying, setRetrying] = useState(false)
  const retry = async () => {
    setRetrying(true)
    // The result isn't used, because the screen changes its texts only when the parent passes a
    // new `state`.
    await onRetry()
    setRetrying(false)
  }
  // 'ready' already counts as installing. Every other status shows the download text, unless there
  // is an error.
  const isInstalling = status === 'installing' || status === 'ready'
  const progress = isInstalling
    ? 'The required update is being installed. Orvale will restart automatically.'
    : 'A required update is being downloaded. Orvale will restart automatically when it is ready.'
  return (
    <UpdateScreen
      title={error ? 'The update could not be completed' : 'Orvale needs to update'}
      progress={error ? null : progress}
      error={error}
      note="Your journal remains safe on this device."
    >
      {error && (
        <>
          <Button size="lg" disabled={isRetrying} onClick={() => void retry()}>
            {isRetrying ? 'Trying again…' : 'Try again'}
          </Button>
          <Button size="lg" variant="outline" onClick={() => void getShellApi()?.requestQuit()}>
            Quit Orvale
          </Button>
        </>
      )}
    </UpdateScreen>
  )
}
