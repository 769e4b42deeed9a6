/**
 * Signing out while the journal is not open. This deletes the data on this device, so the user first sees which changes
 * would be lost permanently.
 */

import { ShieldCheck, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { pluralize } from '#shared/pluralize.ts'
import { noDragStyle } from '../../frame/title-bar/window-drag.ts'
import { useTask } from '../../state/use-task.ts'
import { Alert, AlertDescription } from '../../ui/alert.tsx'
import {
  AlertDialog,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogTitle,
} from '../../ui/alert-dialog.tsx'
import { Button } from '../../ui/button.tsx'
import { FormError } from '../form-parts.tsx'
import { useSignOutTask } from '../use-sign-out-task.ts'

interface UnsyncedSummary {
  entries: number
  reflectionMessages: number
  otherChanges: number
}

/** The changes that are not synced yet. 'unknown' if they can't be counted, usually because the journal is locked. */
type Unsynced = UnsyncedSummary | 'unknown'

export type SignOutConfirmation = ReturnType<typeof useSignOutConfirmation>

export function useSignOutConfirmation() {
  const counting = useTask()
  const signingOut = useSignOutTask()
  const [unsynced, setUnsynced] = useState<Unsynced | null>(null)

  return {
    isCounting: counting.isRunning,
    isSigningOut: signingOut.isRunning,
    error: signingOut.error,
    /** How many changes haven't been synced, as the dialog shows it. Null while the dialog is closed. */
    unsynced,
    openDialog: () =>
      counting.run(async () => {
        signingOut.setError(undefined)
        setUnsynced(await countUnsynced())
      }),
    cancel: () => setUnsynced(null),
    confirm: signingOut.startSignOut,
  }
}

async function countUnsynced(): Promise<Unsynced> {
  try {
    // Before the first step of the onboarding, there is no journal that could lose changes.
    if (!(await appState.hasUserCache())) return { entries: 0, reflectionMessages: 0, otherChanges: 0 }
    const result = await sync.countUnsynced()
    if (!result.success) return 'unknown'
    const { entries = 0, chat_messages: reflectionMessages = 0, ...others } = result.counts
    const otherChanges = Object.values(others).reduce((sum, count) => sum + count, 0)
    return { entries, reflectionMessages, otherChanges }
  } catch (error) {
    console.error('Failed to check local sync state:', error)
    return 'unknown'
  }
}

/** A small button that lets users leave a screen on which they can't continue. */
export function SignOutButton({ confirmation }: { confirmation: SignOutConfirmation }) {
  const { isCounting, isSigningOut, openDialog } = confirmation
  return (
    <Button variant="ghost" size="sm" style={noDragStyle} disabled={isCounting || isSigningOut} onClick={openDialog}>
      {isCounting ? 'Checking…' : isSigningOut ? 'Signing out…' : 'Sign out'}
    </Button>
  )
}

export function SignOutDialog({ confirmation }: { confirmation: SignOutConfirmation }) {
  const { unsynced, isSigningOut, error, cancel, confirm } = confirmation
  return (
    <AlertDialog open={unsynced !== null} onOpenChange={(open) => !open && !isSigningOut && cancel()}>
      <AlertDialogContent className="max-w-md">
        <AlertDialogTitle>Sign out</AlertDialogTitle>
        <AlertDialogDescription>
          This action will delete the local data from this device. Data that has not synced with your account will be
          permanently lost.
        </AlertDialogDescription>
        <div className="mt-4 grid gap-3">
          {unsynced && <UnsyncedChangesAlert unsynced={unsynced} />}
          <FormError>{error}</FormError>
        </div>
        <AlertDialogFooter>
          <Button variant="ghost" disabled={isSigningOut} onClick={cancel}>
            Cancel
          </Button>
          <Button variant="destructive" disabled={isSigningOut} onClick={confirm}>
            {isSigningOut ? 'Signing out…' : 'Sign out'}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}

function UnsyncedChangesAlert({ unsynced }: { unsynced: Unsynced }) {
  if (unsynced === 'unknown') {
    return (
      <Alert>
        <TriangleAlert />
        <AlertDescription>
          Because the journal is locked, Orvale could not verify whether everything has synced. Unsynced data will be
          permanently lost.
        </AlertDescription>
      </Alert>
    )
  }
  const losses = [
    describeCount(unsynced.entries, 'journal entry', 'journal entries'),
    describeCount(unsynced.reflectionMessages, 'chat message', 'chat messages'),
    describeCount(unsynced.otherChanges, 'other local change', 'other local changes'),
  ].filter((loss) => loss !== null)
  if (losses.length === 0) {
    return (
      <p className="flex gap-3 rounded-card bg-well px-4 py-3 text-ui text-ink">
        <ShieldCheck className="mt-0.5 text-ink-faint" />
        No local changes are waiting to sync.
      </p>
    )
  }
  return (
    <Alert variant="destructive">
      <TriangleAlert />
      <AlertDescription>
        These unsynced items will be permanently lost:
        <ul className="mt-1 list-disc pl-4">
          {losses.map((loss) => (
            <li key={loss}>{loss}</li>
          ))}
        </ul>
      </AlertDescription>
    </Alert>
  )
}

function describeCount(count: number, singular: string, plural: string): string | null {
  return count === 0 ? null : `${count} ${pluralize(count, singular, plural)}`
}
