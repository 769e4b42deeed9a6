/** Signing out of an open journal, which knows what would be lost with it. */

import { TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { pluralize } from '#shared/pluralize.ts'
import { FormError } from '../account/form-parts.tsx'
import { useSigningOut } from '../account/use-signing-out.ts'
import { useTask } from '../state/use-task.ts'
import { Alert, AlertDescription } from '../ui/alert.tsx'
import { Button } from '../ui/button.tsx'
import { ConfirmationDialog } from './confirmation-dialog.tsx'
import { SettingsRow } from './settings-group.tsx'

/** Each with its number; 'unknown' when they could not be counted. */
type Losses = string[] | 'unknown'

export function SignOut() {
  const [losses, setLosses] = useState<Losses | null>(null)
  const [isAsking, setAsking] = useState(false)
  const checking = useTask()
  const signingOut = useSigningOut()

  const ask = () =>
    checking.run(async () => {
      signingOut.setError(undefined)
      try {
        const found = await countLosses()
        if (found.length === 0) return void signingOut.leave()
        setLosses(found)
        setAsking(true)
      } catch (error) {
        console.error('Failed to check local sync state:', error)
      }
    })

  const isBusy = checking.isRunning || signingOut.isRunning
  return (
    <SettingsRow
      title="Sign Out"
      description="Sign out from this device."
      message={isAsking ? null : signingOut.error}
      tone="danger"
    >
      <Button variant="outline" disabled={isBusy} onClick={() => void ask()}>
        {isBusy ? 'Signing out…' : 'Sign out'}
      </Button>
      <ConfirmationDialog
        open={isAsking}
        title="Sign out of this device?"
        description="Your local journal will be deleted from this device. You can sign back in at any time to resync anything that's already been uploaded."
        action="Sign out anyway"
        busyAction="Signing out…"
        variant="destructive"
        isBusy={signingOut.isRunning}
        onConfirm={() => void signingOut.leave()}
        onClose={() => {
          setAsking(false)
          signingOut.setError(undefined)
        }}
      >
        <div className="mt-4 grid gap-3">
          {losses && <LossNotice losses={losses} />}
          <FormError>{signingOut.error}</FormError>
        </div>
      </ConfirmationDialog>
    </SettingsRow>
  )
}

/** Only what somebody made with their own hands holds them back; the rest comes again from it. */
async function countLosses(): Promise<Losses> {
  const [answer, { lastSyncCompletedAt }] = await Promise.all([sync.countUnsynced(), sync.getStatus()])
  if (!answer.success) return 'unknown'
  const { entries = 0, chat_messages: messages = 0, entry_attachments: images = 0 } = answer.counts
  const losses = [
    entries && `${entries} ${pluralize(entries, 'journal entry', 'journal entries')}`,
    messages && `${messages} ${pluralize(messages, 'chat message', 'chat messages')}`,
    images && `${images} ${pluralize(images, 'image', 'images')}`,
  ].filter((loss) => loss !== 0)
  // In a journal that was brought back without its account all counts as synced, and this may be the only copy.
  return losses.length > 0 || lastSyncCompletedAt ? losses : 'unknown'
}

function LossNotice({ losses }: { losses: Losses }) {
  return (
    <Alert variant="destructive">
      <TriangleAlert />
      <AlertDescription>
        {losses === 'unknown' ? (
          "We couldn't check which items have synced. Sign out anyway only if you're sure — anything that hasn't uploaded yet will be permanently lost."
        ) : (
          <>
            These items haven't synced yet and will be lost:
            <ul className="mt-1 list-disc pl-4">
              {losses.map((loss) => (
                <li key={loss}>{loss}</li>
              ))}
            </ul>
          </>
        )}
      </AlertDescription>
    </Alert>
  )
}
