import { useAppStore } from '../state/app-store.ts'
import { Button } from '../ui/button.tsx'
import { UpdateScreen } from './update-screen.tsx'

/**
 * Shown while the journal is being updated, before it can be opened. This screen disappears when the update is
 * complete, or when the user chooses to continue offline.
 */
export function JournalUpdateScreen() {
  const { status, processed } = useAppStore((store) => store.journalUpdate)
  const hasFailed = status === 'error'
  const checked =
    processed > 0 ? `Checked ${processed.toLocaleString()} saved records.` : 'Checking your saved records.'
  return (
    <UpdateScreen
      title="Updating Orvale…"
      progress={hasFailed ? null : `${checked} This may take a few minutes.`}
      error={hasFailed ? 'The update could not be completed. Please try again.' : null}
      note={hasFailed ? null : 'You can keep writing offline and finish this update the next time you open Orvale.'}
    >
      {hasFailed && (
        <Button size="lg" onClick={() => void sync.retryJournalUpdate().catch(() => {})}>
          Try again
        </Button>
      )}
      <Button size="lg" variant="outline" onClick={() => void sync.continueOfflineDuringUpdate().catch(() => {})}>
        Continue offline
      </Button>
    </UpdateScreen>
  )
}
