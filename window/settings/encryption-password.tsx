import { useState } from 'react'
import { PASSWORD_MIN_LENGTH } from '../account/account-schemas.ts'
import { useEncryptionActions } from '../account/encryption-actions.ts'
import { useTask } from '../state/use-task.ts'
import { Button } from '../ui/button.tsx'
import { DialogPasswordField, FormDialog } from './form-dialog.tsx'
import { SettingsRow } from './settings-group.tsx'

export function EncryptionPassword({ isUnavailable }: { isUnavailable: boolean }) {
  const { changeEncryptionPassword } = useEncryptionActions()
  const [isOpen, setOpen] = useState(false)
  const { isRunning, error, setError, run } = useTask()

  const changePassword = (values: FormData) =>
    run(async () => {
      const currentPassword = String(values.get('current'))
      const newPassword = String(values.get('next'))
      const confirmedPassword = String(values.get('confirmation'))
      if (!currentPassword || !newPassword || newPassword.length < PASSWORD_MIN_LENGTH)
        return 'New password must be at least 8 characters'
      if (newPassword !== confirmedPassword) return 'New passwords do not match'
      const { success, error: errorMessage } = await changeEncryptionPassword(currentPassword, newPassword)
      if (!success) return errorMessage || 'Failed to change password'
      setOpen(false)
    })

  return (
    <SettingsRow title="Encryption Password" description="Change the password that encrypts your journal.">
      <Button
        variant="outline"
        disabled={isUnavailable}
        onClick={() => {
          setError(undefined)
          setOpen(true)
        }}
      >
        Change encryption password
      </Button>
      <FormDialog
        open={isOpen}
        title="Change Encryption Password"
        description="Enter your current encryption password and choose a new one. This password is separate from your sign in password."
        error={error}
        isBusy={isRunning}
        action="Change Password"
        busyAction="Changing..."
        onSubmit={(values) => void changePassword(values)}
        onClose={() => setOpen(false)}
      >
        <DialogPasswordField
          name="current"
          label="Current Password"
          noun="current password"
          placeholder="Enter current encryption password"
          autoComplete="current-password"
        />
        <DialogPasswordField
          name="next"
          label="New Password"
          noun="new password"
          placeholder="Enter new encryption password (minimum 8 characters)"
          minLength={PASSWORD_MIN_LENGTH}
          autoComplete="new-password"
        />
        <DialogPasswordField
          name="confirmation"
          label="Confirm New Password"
          noun="confirmed password"
          placeholder="Confirm new encryption password (minimum 8 characters)"
          minLength={PASSWORD_MIN_LENGTH}
          autoComplete="new-password"
        />
      </FormDialog>
    </SettingsRow>
  )
}
