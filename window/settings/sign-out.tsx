/** The setting for signing out. It asks for confirmation if the user would lose data that isn't synced yet. */

import { TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { pluralize } from '#shared/pluralize.ts'
import { FormError } from '../account/form-parts.tsx'
import { useSignOutTask } from '../account/use-sign-out-task.ts'
import { useTask } from '../state/use-task.ts'
import { Alert, AlertDescription } from '../ui/alert.tsx'
import { Button } from '../ui/button.tsx'
import { ConfirmationDialog } from './confirmation-dialog.tsx'
import { SettingsRow } from './settings-group.tsx'

/**
 * Descriptions of the data that hasn't been synced, such as "2 journal entries". The value is "unknown" if it isn't
 * certain that everything has been synced.
 */
type UnsyncedData = string[] | 'unknown'

export function SignOut() {
  const [unsyncedData, setUnsyncedData] = useState<UnsyncedData | null>(null)
  const [isConfirming, setConfirming] = useState(false)
  const checking = useTask()
  const signingOut = useSignOutTask()

  const signOutOrConfirm = () =>
    checking.run(async () => {
      signingOut.setError(undefined)
      try {
        const dataToLose = await describeUnsyncedData()
        const canLoseData = dataToLose === 'unknown' || dataToLose.length > 0
        if (!canLoseData) return void signingOut.startSignOut()
        setUnsyncedData(dataToLose)
        setConfirming(true)
      } catch (error) {
        console.error('Failed to check local sync state:', error)
      }
    })

  const isBusy = checking.isRunning || signingOut.isRunning
  return (
    <SettingsRow
      title="Sign Out"
      description="Sign out from this device."
      message={isConfirming ? null : signingOut.error}
      tone="danger"
    >
      <Button variant="outline" disabled={isBusy} onClick={() => void signOutOrConfirm()}>
        {isBusy ? 'Signing out…' : 'Sign out'}
      </Button>
      <ConfirmationDialog
        open={isConfirming}
        title="Sign out of this device?"
        description="Your local journal will be deleted from this device. You can sign back in at any time to resync anything that's already been uploaded."
        action="Sign out anyway"
        busyAction="Signing out…"
        variant="destructive"
        isBusy={signingOut.isRunning}
        onConfirm={() => void signingOut.startSignOut()}
        onClose={() => {
          setConfirming(false)
          signingOut.setError(undefined)
        }}
      >
        <div className="mt-4 grid gap-3">
          {unsyncedData && <UnsyncedDataWarning unsyncedData={unsyncedData} />}
          <FormError>{signingOut.error}</FormError>
        </div>
      </ConfirmationDialog>
    </SettingsRow>
  )
}

/**
 * Counts the entries, chat messages and images that aren't synced yet. Most other data is derived from them, and can be
 * created again.
 */
async function describeUnsyncedData(): Promise<UnsyncedData> {
  const [result, { lastSyncCompletedAt }] = await Promise.all([sync.countUnsynced(), sync.getStatus()])
  if (!result.success) return 'unknown'
  const { entries = 0, chat_messages: messages = 0, entry_attachments: images = 0 } = result.counts
  const descriptions: string[] = []
  if (entries > 0) descriptions.push(`${entries} ${pluralize(entries, 'journal entry', 'journal entries')}`)
  if (messages > 0) descriptions.push(`${messages} ${pluralize(messages, 'chat message', 'chat messages')}`)
  if (images > 0) descriptions.push(`${images} ${pluralize(images, 'image', 'images')}`)

  // If this journal was restored from a backup, its rows can be marked as synced although the backend doesn't have
  // them. So don't trust the counts before the first sync: this may be the only copy.
  const hasEverSynced = Boolean(lastSyncCompletedAt)
  if (descriptions.length === 0 && !hasEverSynced) return 'unknown'
  return descriptions
}

function UnsyncedDataWarning({ unsyncedData }: { unsyncedData: UnsyncedData }) {
  return (
    <Alert variant="destructive">
      <TriangleAlert />
      <AlertDescription>
        {unsyncedData === 'unknown' ? (
          "We couldn't check which items have synced. Sign out anyway only if you're sure — anything that hasn't uploaded yet will be permanently lost."
        ) : (
          <>
            These items haven't synced yet and will be lost:
            <ul className="mt-1 list-disc pl-4">
              {unsyncedData.map((description) => (
                <li key={description}>{description}</li>
              ))}
            </ul>
          </>
        )}
      </AlertDescription>
    </Alert>
  )
}
