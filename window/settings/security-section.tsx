import { useState } from 'react'
import { FORGOT_PASSWORD_URL } from '#config/environment.ts'
import { openInBrowser } from '../account/external-link.tsx'
import { AiVerificationFrame } from '../chat/ai-verification-frame.tsx'
import { Button } from '../ui/button.tsx'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../ui/dialog.tsx'
import { OfflineNotice, type UnavailableReason } from './availability.tsx'
import { EncryptionPassword } from './encryption-password.tsx'
import { RecoveryPhrase } from './recovery-phrase.tsx'
import { SettingsGroup, SettingsRow } from './settings-group.tsx'
import { UnlockPreference } from './unlock-preference.tsx'

export function SecuritySection({ remoteReason }: { remoteReason: UnavailableReason }) {
  const isUnavailable = remoteReason !== null
  return (
    <>
      <OfflineNotice
        reason={remoteReason}
        offlineDescription="Security settings require an internet connection. Please reconnect to make changes."
        unavailableDescription="Security settings are temporarily unavailable. Please retry in a moment."
      />
      <SettingsGroup title="Lock Journal">
        <SettingsRow title="Lock Journal" description="Lock your journal and require your password next time.">
          <Button variant="outline" onClick={() => void appCrypto.lock()}>
            Lock journal
          </Button>
        </SettingsRow>
        <UnlockPreference />
      </SettingsGroup>
      <SettingsGroup title="Account Security">
        <SettingsRow title="Update Account Password" description="Change your account sign-in password.">
          <Button variant="outline" disabled={isUnavailable} onClick={() => openInBrowser(FORGOT_PASSWORD_URL)}>
            Update account password
          </Button>
        </SettingsRow>
      </SettingsGroup>
      <SettingsGroup title="Encryption">
        <EncryptionPassword isUnavailable={isUnavailable} />
        <RecoveryPhrase isUnavailable={isUnavailable} />
      </SettingsGroup>
      <SettingsGroup title="Confidential AI">
        <VerificationCenterItem />
      </SettingsGroup>
    </>
  )
}

function VerificationCenterItem() {
  const [isOpen, setOpen] = useState(false)
  return (
    <SettingsRow title="Verification Center" description="Verify confidential AI runs in a secure enclave.">
      <Button variant="outline" onClick={() => setOpen(true)}>
        View verification
      </Button>
      <Dialog open={isOpen} onOpenChange={setOpen}>
        <DialogContent className="max-h-[calc(100vh-2rem)] max-w-3xl">
          <DialogHeader>
            <DialogTitle>Tinfoil Verification Center</DialogTitle>
            <DialogDescription>
              Live attestation document confirming confidential AI requests are protected by a verified secure enclave.
            </DialogDescription>
          </DialogHeader>
          <AiVerificationFrame />
        </DialogContent>
      </Dialog>
    </SettingsRow>
  )
}
