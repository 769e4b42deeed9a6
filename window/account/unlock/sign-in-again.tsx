import { TriangleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useAppStore } from '../../state/app-store.ts'
import { Alert, AlertDescription } from '../../ui/alert.tsx'
import { Button } from '../../ui/button.tsx'
import { openReauthDialog } from '../open-reauth.ts'
import { getBackendClient, hasStoredSession } from '../session/backend-client.ts'

/**
 * Asks the user to sign in again if the session has ended. Without a session, this device can't download new keys or
 * set a new password. The user shouldn't sign out first, because that would delete the journal from this device.
 */
export function SignInAgainAlert({ children }: { children: string }) {
  if (!useSessionHasEnded()) return null
  return (
    <Alert>
      <TriangleAlert />
      <AlertDescription>
        {children}{' '}
        <Button variant="link" onClick={openReauthDialog}>
          Sign in again
        </Button>
      </AlertDescription>
    </Alert>
  )
}

/**
 * Returns whether the session has ended. Returns false while the backend can't be reached, because the session can't be
 * checked then.
 */
export function useSessionHasEnded(): boolean {
  const isBackendAvailable = useAppStore((store) => store.capabilities.canUseAuth)
  const [hasSession, setHasSession] = useState(true)
  useEffect(() => {
    const { subscription } = getBackendClient().onAuthStateChange((_event, session) => {
      setHasSession(session !== null || hasStoredSession())
    }).data
    return () => subscription.unsubscribe()
  }, [])
  return isBackendAvailable && !hasSession
}
