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
  const [isRemembering, setRemembering] = useState(false)
  const { isRunning, error, setError, run } = useTask()

  const load = useCallback(async () => setPreferences(await getUnlockPreferences()), [getUnlockPreferences])
  useEffect(() => void load(), [load])

  const choose = (mode: UnlockMode) => {
    if (!preferences || mode === preferences.mode) return
    setError(undefined)
    if (mode === 'remember_on_device') return setRemembering(true)
    void run(async () => {
      // A refusal shows by the old mode, which stays.
      const { success } = await setUnlockModePreference(mode)
      if (success) await load()
      return undefined
    })
  }

  const remember = (password: string) =>
    run(async () => {
      if (!password) return 'Please enter your current encryption password'
      const { success, error: refusal } = await setUnlockModePreference('remember_on_device', password)
      if (!success) return refusal || 'Failed to enable remember-on-device'
      setRemembering(false)
      await load()
    })

  return (
    <SettingsRow title="Unlock preference" description="Choose whether this device remembers your encryption password.">
      <Select
        items={unlockModeLabels}
        value={preferences?.mode ?? 'always_ask'}
        onValueChange={choose}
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
        open={isRemembering}
        title="Enable Remember on this Device"
        description="Enter your current encryption password. Orvale will store it in the OS credential store so your journal unlocks automatically on this device."
        error={error}
        isBusy={isRunning}
        action="Enable"
        busyAction="Saving..."
        onSubmit={(values) => void remember(String(values.get('password')))}
        onClose={() => setRemembering(false)}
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
