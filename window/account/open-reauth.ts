/** Heard by the dialog in which a user whose session has ended signs in again. */
export const REAUTH_OPEN_EVENT = 'reauth:open'

export function openReauthDialog(): void {
  window.dispatchEvent(new Event(REAUTH_OPEN_EVENT))
}
