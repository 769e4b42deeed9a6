/** The event that opens `ReauthDialog`, where a user signs in again after the session has ended. */
export const REAUTH_OPEN_EVENT = 'reauth:open'

export function openReauthDialog(): void {
  window.dispatchEvent(new Event(REAUTH_OPEN_EVENT))
}
