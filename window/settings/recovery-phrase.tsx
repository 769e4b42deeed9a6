import { useBlocker } from '@tanstack/react-router'
import { type ReactNode, useCallback, useEffect, useId, useState } from 'react'
import { useEncryptionActions } from '../account/encryption-actions.ts'
import { FormError } from '../account/form-parts.tsx'
import { CopyWordsButton, RecoveryWords } from '../account/recovery-words.tsx'
import { useTask } from '../state/use-task.ts'
import { Button } from '../ui/button.tsx'
import { Checkbox } from '../ui/checkbox.tsx'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../ui/dialog.tsx'
import { SettingsRow } from './settings-group.tsx'
import { useCurrentUser } from './use-current-user.ts'

const statusDescriptions = {
  pending: 'Checking status...',
  present: 'Use your recovery phrase if you forget your encryption password.',
  absent: 'Create a phrase to recover your journal if you forget your password.',
}

export function RecoveryPhrase({ isUnavailable }: { isUnavailable: boolean }) {
  const { hasRecoveryKey } = useEncryptionActions()
  const { user } = useCurrentUser(isUnavailable)
  const [status, setStatus] = useState<keyof typeof statusDescriptions>('pending')
  const [dialog, setDialog] = useState<{ step: 'generate' | 'revoke'; isOpen: boolean } | null>(null)

  const readStatus = useCallback(
    async () => setStatus((await hasRecoveryKey()) ? 'present' : 'absent'),
    [hasRecoveryKey],
  )
  useEffect(() => {
    if (user) void readStatus()
  }, [user, readStatus])

  const close = () => {
    setDialog((current) => current && { ...current, isOpen: false })
    void readStatus()
  }
  const renderOpenButton = (label: string, step: 'generate' | 'revoke') => (
    <Button
      variant="outline"
      disabled={status === 'pending' || isUnavailable}
      onClick={() => setDialog({ step, isOpen: true })}
    >
      {label}
    </Button>
  )

  return (
    <SettingsRow title="Recovery Phrase" description={statusDescriptions[status]}>
      {status === 'present' ? (
        <>
          {renderOpenButton('Regenerate', 'generate')}
          {renderOpenButton('Revoke', 'revoke')}
        </>
      ) : (
        renderOpenButton('Generate', 'generate')
      )}
      {/* `onClosed` removes the dialog only after it has faded out. React then also forgets the recovery phrase. */}
      {dialog?.step === 'generate' && (
        <GenerateDialog
          open={dialog.isOpen}
          hasPhrase={status === 'present'}
          onClose={close}
          onClosed={() => setDialog(null)}
        />
      )}
      {dialog?.step === 'revoke' && (
        <RevokeDialog open={dialog.isOpen} onClose={close} onClosed={() => setDialog(null)} />
      )}
    </SettingsRow>
  )
}

interface PhraseDialogProps {
  open: boolean
  onClose: () => void
  onClosed: () => void
}

function GenerateDialog({ hasPhrase, ...dialog }: PhraseDialogProps & { hasPhrase: boolean }) {
  const { generateRecoveryKey, regenerateRecoveryKey } = useEncryptionActions()
  // Keep the first value of `hasPhrase`, so that the texts and the action don't change while the dialog is open.
  const [isReplacing] = useState(hasPhrase)
  const [phrase, setPhrase] = useState<string>()
  const [isSaved, setSaved] = useState(false)
  const { isRunning, error, run } = useTask()

  // When a new phrase exists, the old one no longer works. So the user can only leave after confirming that the new
  // phrase is written down.
  const canLeave = phrase ? isSaved : !isRunning
  useBlocker({ shouldBlockFn: () => true, enableBeforeUnload: false, disabled: canLeave })

  const generate = () =>
    run(async () => {
      const result = await (isReplacing ? regenerateRecoveryKey() : generateRecoveryKey())
      if (!result.success) return result.error || 'Failed to generate recovery key'
      setPhrase(result.recoveryKey)
    })

  if (phrase) {
    return (
      <PhraseDialog
        {...dialog}
        canClose={canLeave}
        showCloseButton={false}
        title="Save Your Recovery Phrase"
        description="Write down these 24 words in order and store them somewhere safe. You won't be able to see them again."
      >
        <PhraseWithConfirmation phrase={phrase} isSaved={isSaved} onSaved={setSaved} />
        <DialogFooter>
          <Button disabled={!isSaved} onClick={dialog.onClose}>
            Done
          </Button>
        </DialogFooter>
      </PhraseDialog>
    )
  }
  const action = isReplacing ? 'Regenerate Phrase' : 'Generate Phrase'
  return (
    <PhraseDialog
      {...dialog}
      canClose={canLeave}
      title={isReplacing ? 'Regenerate Recovery Phrase' : 'Generate Recovery Phrase'}
      description={
        isReplacing
          ? 'This will create a new 24-word recovery phrase and invalidate your old one. Make sure you save the new phrase securely.'
          : 'A 24-word recovery phrase allows you to recover your data if you forget your encryption password. Store it somewhere safe.'
      }
    >
      <div className="rounded-card bg-well px-4 py-3">
        <h4 className="font-medium">Before you continue:</h4>
        <ul className="mt-1.5 grid list-disc gap-1 pl-4 text-ink-soft">
          <li>Write down all 24 words in order on paper or in a password manager.</li>
          <li>This is the only way to recover your data if you forget your password.</li>
          <li>Never share these words with anyone.</li>
          {isReplacing && <li>Your old recovery phrase will stop working immediately.</li>}
        </ul>
      </div>
      <FormError>{error}</FormError>
      <DialogFooter>
        <Button variant="ghost" disabled={isRunning} onClick={dialog.onClose}>
          Cancel
        </Button>
        <Button disabled={isRunning} onClick={() => void generate()}>
          {isRunning ? 'Generating...' : action}
        </Button>
      </DialogFooter>
    </PhraseDialog>
  )
}

interface PhraseWithConfirmationProps {
  phrase: string
  isSaved: boolean
  onSaved: (isSaved: boolean) => void
}

function PhraseWithConfirmation({ phrase, isSaved, onSaved }: PhraseWithConfirmationProps) {
  const labelId = useId()
  return (
    <>
      <div>
        <RecoveryWords phrase={phrase} afterNumber="." />
        <div className="mt-2 flex justify-center">
          <CopyWordsButton
            phrase={phrase}
            label="Copy"
            onError={(error) => error && console.error('Failed to copy recovery key:', error)}
          />
        </div>
      </div>
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the checkbox inside is the control. */}
      <label className="flex gap-3">
        <Checkbox className="mt-px" aria-labelledby={labelId} checked={isSaved} onCheckedChange={onSaved} />
        <span id={labelId}>I have written down and safely stored this recovery phrase</span>
      </label>
    </>
  )
}

function RevokeDialog(dialog: PhraseDialogProps) {
  const { revokeRecoveryKey } = useEncryptionActions()
  const { isRunning, error, run } = useTask()
  const revoke = () =>
    run(async () => {
      const { success, error: errorMessage } = await revokeRecoveryKey()
      if (!success) return errorMessage || 'Failed to revoke recovery key'
      dialog.onClose()
    })
  return (
    <PhraseDialog
      {...dialog}
      canClose={!isRunning}
      title="Revoke Recovery Phrase"
      description="This will remove your recovery phrase. You will no longer be able to recover your data if you forget your encryption password."
    >
      <div className="rounded-card bg-warning-wash px-4 py-3">
        <h4 className="font-medium">Warning:</h4>
        <p className="mt-1 text-ink-soft">
          If you forget your encryption password after revoking the recovery phrase, you will permanently lose access to
          all your encrypted journal data.
        </p>
      </div>
      <FormError>{error}</FormError>
      <DialogFooter>
        <Button variant="ghost" disabled={isRunning} onClick={dialog.onClose}>
          Cancel
        </Button>
        <Button variant="destructive" disabled={isRunning} onClick={() => void revoke()}>
          {isRunning ? 'Revoking...' : 'Revoke Recovery Phrase'}
        </Button>
      </DialogFooter>
    </PhraseDialog>
  )
}

interface PhraseDialogFrameProps extends PhraseDialogProps {
  title: string
  description: string
  canClose: boolean
  showCloseButton?: boolean
  children: ReactNode
}

function PhraseDialog({
  open,
  onClose,
  onClosed,
  title,
  description,
  canClose,
  showCloseButton = true,
  children,
}: PhraseDialogFrameProps) {
  return (
    <Dialog
      open={open}
      onOpenChange={(isOpen) => isOpen || !canClose || onClose()}
      onOpenChangeComplete={(isOpen) => isOpen || onClosed()}
    >
      <DialogContent showCloseButton={showCloseButton} className="max-w-lg">
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        {children}
      </DialogContent>
    </Dialog>
  )
}
