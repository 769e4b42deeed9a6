/** Will show what is new, once for each version. */
export function ReleaseNotesDialog() {
  return null
}
