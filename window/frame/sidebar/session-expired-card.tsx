import { TriangleAlert } from 'lucide-react'
import { openReauthDialog } from '../../account/open-reauth.ts'
import { useAppStore } from '../../state/app-store.ts'

export function SessionExpiredCard() {
  const isExpired = useAppStore((store) => store.appState === 'APP_UNLOCKED_NEEDS_REAUTH')
  return (
    isExpired && (
      <div role="status" className="mt-2">
        <button
          type="button"
          onClick={openReauthDialog}
          className="flex w-full gap-2.5 rounded-card bg-warning-wash px-2.5 py-2 text-left -outline-offset-2 transition-colors hover:text-ink"
        >
          <TriangleAlert className="mt-0.5 text-warning" />
          <span className="min-w-0">
            <span className="block text-label font-medium text-ink">Session expired</span>
            <span className="block text-note text-ink-soft">Sign in again to resume sync and AI.</span>
          </span>
        </button>
      </div>
    )
  )
}
