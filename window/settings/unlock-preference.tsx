import { useCallback, useEffect, useState } from 'react'
import type { UnlockPreferences } from '#shared/bridge/crypto.ts'
import type { UnlockMode } from '#shared/unlock-modes.ts'
import { useEncryptionActions } from '../account/encryption-actions.ts'
import { useTask } from '../state/use-task.ts'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../ui/select.tsx'
import { DialogPasswordField, FormDialog } from './form-dialog.tsx'
import { SettingsRow } from './settings-group.tsx'

const unlockModeLabels: Record<UnlockMode, string> = {
  always_ask: 'Ask every time',
  remember_on_device: 'Remember on this device',
  biometric: 'Biometric',
}

export function UnlockPreference() {
  const { getUnlockPreferences, setUnlockModePreference } = useEncryptionActions()
  const [preferences, setPreferences] = useState<UnlockPreferences | null>(null)
  const [isPasswordDialogOpen, setPasswordDialogOpen] = useState(false)
  const { isRunning, error, setError, run } = useTask()

  const loadPreferences = useCallback(async () => setPreferences(await getUnlockPreferences()), [getUnlockPreferences])
  useEffect(() => void loadPreferences(), [loadPreferences])

  const changeMode = (mode: UnlockMode) => {
    if (!preferences || mode === preferences.mode) return
    setError(undefined)
    if (mode === 'remember_on_device') return setPasswordDialogOpen(true)
    void run(async () => {
      // An error needs no message: the menu still shows the old mode.
      const { success } = await setUnlockModePreference(mode)
      if (success) await loadPreferences()
      return undefined
    })
  }

  const rememberPassword = (password: string) =>
    run(async () => {
      if (!password) return 'Please enter your current encryption password'
      const { success, error: errorMessage } = await setUnlockModePreference('remember_on_device', password)
      if (!success) return errorMessage || 'Failed to enable remember-on-device'
      setPasswordDialogOpen(false)
      await loadPreferences()
    })

  return (
    <SettingsRow title="Unlock preference" description="Choose whether this device remembers your encryption password.">
      <Select
        items={unlockModeLabels}
        value={preferences?.mode ?? 'always_ask'}
        onValueChange={changeMode}
        disabled={!preferences || isRunning}
      >
        <SelectTrigger aria-label="Unlock preference" className="w-60">
          <SelectValue placeholder="Loading..." />
        </SelectTrigger>
        <SelectContent>
          <SelectItem value="always_ask">{unlockModeLabels.always_ask}</SelectItem>
          <SelectItem value="remember_on_device" disabled={!preferences?.isSupported.remember_on_device}>
            {unlockModeLabels.remember_on_device}
          </SelectItem>
        </SelectContent>
      </Select>
      <FormDialog
        open={isPasswordDialogOpen}
        title="Enable Remember on this Device"
        description="Enter your current encryption password. Orvale will store it in the OS credential store so your journal unlocks automatically on this device."
        error={error}
        isBusy={isRunning}
        action="Enable"
        busyAction="Saving..."
        onSubmit={(values) => void rememberPassword(String(values.get('password')))}
        onClose={() => setPasswordDialogOpen(false)}
      >
        <DialogPasswordField
          name="password"
          label="Encryption Password"
          placeholder="Enter current encryption password"
          autoFocus
        />
      </FormDialog>
    </SettingsRow>
  )
}
