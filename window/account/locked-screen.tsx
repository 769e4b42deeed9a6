import { TriangleAlert } from 'lucide-react'
import type { AppStateSnapshot } from '#shared/app-state.ts'
import { useAppStore } from '../state/app-store.ts'
import { ScreenHeading, ScreenIcon } from './form-parts.tsx'
import { AuthShell } from './unlock/auth-shell.tsx'
import { SignOutDialog, useSignOutConfirmation } from './unlock/sign-out.tsx'
import { UnlockForm } from './unlock/unlock-form.tsx'

/**
 * The screen that unlocks the journal. When the journal is open, the app state changes and `AppStateGate` shows the
 * journal instead.
 */
export function LockedScreen() {
  const user = useAppStore((store) => store.user)
  const availabilityReason = useAppStore((store) => store.availabilityReason)
  const signOut = useSignOutConfirmation()

  return (
    <AuthShell signOut={signOut}>
      {user?.id && user.email ? (
        <UnlockForm
          userId={user.id}
          email={user.email}
          onSuccess={() => {}}
          availabilityMode={availabilityModes[availabilityReason]}
        />
      ) : (
        <>
          <ScreenIcon>
            <TriangleAlert />
          </ScreenIcon>
          <ScreenHeading title="Unable to load your journal">
            Restart Orvale and try again. You can still sign out of this device.
          </ScreenHeading>
        </>
      )}
      <SignOutDialog confirmation={signOut} />
    </AuthShell>
  )
}

const availabilityModes = {
  ok: undefined,
  offline: 'offline',
  supabase_unavailable: 'server_unavailable',
} as const satisfies Record<AppStateSnapshot['availabilityReason'], string | undefined>
