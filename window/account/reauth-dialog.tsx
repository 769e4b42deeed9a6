/** Will let a user whose session has ended sign in again; the window event "reauth:open" opens it. */
export function ReauthDialog() {
  return null
}
