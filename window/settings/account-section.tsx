/*
 * Shows the email address, the sign-out and the account deletion, with a notice above them if the
 * backend can't be reached. The caller's reason becomes one flag, which goes to the user hook and
 * also disables the deletion.
 */
import { OfflineNotice, type UnavailableReason } from './availability.tsx'
import { DeleteAccount } from './delete-account.tsx'
import { SettingsGroup, SettingsRow } from './settings-group.tsx'
import { SignOut } from './sign-out.tsx'
import { useCurrentUser } from './use-current-user.ts'

export function AccountSection({ remoteReason }: { remoteReason: UnavailableReason }) {
  const isUnavailable = remoteReason !== null
  const { user, isLoading } = useCurrentUser(isUnavailable)
  // An empty email address reads "Not available", just like a missing user. Deletion also stays
  // disabled during loading, while the user may not be known yet.
  return (
    <>
      <OfflineNotice
        reason={remoteReason}
        offlineDescription="Account settings require an internet connection. Please reconnect to make changes."
        unavailableDescription="Account settings are temporarily unavailable. Please retry in a moment."
      />
      <SettingsGroup title="Profile">
        <SettingsRow title="Email Address" description={isLoading ? 'Loading…' : user?.email || 'Not available'} />
        <SignOut />
      </SettingsGroup>
      <SettingsGroup title="Delete Account">
        <DeleteAccount isSignedIn={user !== null} isDisabled={isUnavailable || isLoading} />
      </SettingsGroup>
    </>
  )
}
