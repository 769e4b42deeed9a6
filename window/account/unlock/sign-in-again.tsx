import { TriangleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useAppStore } from '../../state/app-store.ts'
import { Alert, AlertDescription } from '../../ui/alert.tsx'
import { Button } from '../../ui/button.tsx'
import { openReauthDialog } from '../open-reauth.ts'
import { getBackendClient, hasStoredSession } from '../session/backend-client.ts'

/**
 * Shown only when the session has ended. Until it is renewed, this device neither hears of new keys nor can set a new
 * password, and to sign out for that would delete the journal here.
 */
export function SignInAgain({ children }: { children: string }) {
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

/** Without a connection nobody can tell. */
export function useSessionHasEnded(): boolean {
  const isBackendAtHand = useAppStore((store) => store.capabilities.canUseAuth)
  const [hasSession, setHasSession] = useState(true)
  useEffect(() => {
    const { subscription } = getBackendClient().onAuthStateChange((_event, session) => {
      setHasSession(session !== null || hasStoredSession())
    }).data
    return () => subscription.unsubscribe()
  }, [])
  return isBackendAtHand && !hasSession
}
