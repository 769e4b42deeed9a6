/**
 * Returns whether an update must be installed. This is so for a new major or minor version, because it may change the
 * format of the journal or the requests to the backend.
 */
export function isMandatoryVersionUpdate(current: string, next: string): boolean {
  const running = parseVersion(current)
  const found = parseVersion(next)
  if (!running || !found) return false
  const isNewMajor = found.major > running.major
  const isNewMinor = found.major === running.major && found.minor > running.minor
  return isNewMajor || isNewMinor
}

function parseVersion(text: string): { major: number; minor: number } | null {
  const match = /^v?(\d+)\.(\d+)(\.\d+)?([-+].*)?$/.exec(text.trim())
  return match && { major: Number(match[1]), minor: Number(match[2]) }
}
