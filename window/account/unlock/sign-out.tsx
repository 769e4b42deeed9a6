/** Signing out where the journal is not open. It deletes this device's data, so it first says what would be lost for ever. */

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
import { useSigningOut } from '../use-signing-out.ts'

interface UnsyncedSummary {
  entries: number
  reflectionMessages: number
  otherChanges: number
}

/** The counts are kept in the locked journal, so mostly they can't be told. */
type Unsynced = UnsyncedSummary | 'unknown'

export type SignOutQuestion = ReturnType<typeof useSignOutQuestion>

export function useSignOutQuestion() {
  const counting = useTask()
  const signingOut = useSigningOut()
  const [unsynced, setUnsynced] = useState<Unsynced | null>(null)

  return {
    isCounting: counting.isRunning,
    isSigningOut: signingOut.isRunning,
    error: signingOut.error,
    /** Null while nothing is asked. */
    unsynced,
    ask: () =>
      counting.run(async () => {
        signingOut.setError(undefined)
        setUnsynced(await countUnsynced())
      }),
    cancel: () => setUnsynced(null),
    confirm: signingOut.leave,
  }
}

async function countUnsynced(): Promise<Unsynced> {
  try {
    // Before the first step there is no journal yet.
    if (!(await appState.hasUserCache())) return { entries: 0, reflectionMessages: 0, otherChanges: 0 }
    const answer = await sync.countUnsynced()
    if (!answer.success) return 'unknown'
    const { entries = 0, chat_messages: reflectionMessages = 0, ...others } = answer.counts
    const otherChanges = Object.values(others).reduce((sum, count) => sum + count, 0)
    return { entries, reflectionMessages, otherChanges }
  } catch (error) {
    console.error('Failed to check local sync state:', error)
    return 'unknown'
  }
}

/** The quiet way out of a screen that someone may not get past. */
export function SignOutButton({ question }: { question: SignOutQuestion }) {
  const { isCounting, isSigningOut, ask } = question
  return (
    <Button variant="ghost" size="sm" style={noDragStyle} disabled={isCounting || isSigningOut} onClick={ask}>
      {isCounting ? 'Checking…' : isSigningOut ? 'Signing out…' : 'Sign out'}
    </Button>
  )
}

export function SignOutDialog({ question }: { question: SignOutQuestion }) {
  const { unsynced, isSigningOut, error, cancel, confirm } = question
  return (
    <AlertDialog open={unsynced !== null} onOpenChange={(open) => !open && !isSigningOut && cancel()}>
      <AlertDialogContent className="max-w-md">
        <AlertDialogTitle>Sign out</AlertDialogTitle>
        <AlertDialogDescription>
          This action will delete the local data from this device. Data that has not synced with your account will be
          permanently lost.
        </AlertDialogDescription>
        <div className="mt-4 grid gap-3">
          {unsynced && <Loss unsynced={unsynced} />}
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

function Loss({ unsynced }: { unsynced: Unsynced }) {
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
    counted(unsynced.entries, 'journal entry', 'journal entries'),
    counted(unsynced.reflectionMessages, 'chat message', 'chat messages'),
    counted(unsynced.otherChanges, 'other local change', 'other local changes'),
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

function counted(count: number, one: string, many: string): string | null {
  return count === 0 ? null : `${count} ${pluralize(count, one, many)}`
}
