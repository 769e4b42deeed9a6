/** A new major or minor version may change what the journal's files and the backend expect, so it is no choice. */
export function isMandatoryVersionUpdate(current: string, next: string): boolean {
  const running = readVersion(current)
  const found = readVersion(next)
  if (!running || !found) return false
  return found.major > running.major || (found.major === running.major && found.minor > running.minor)
}

function readVersion(text: string): { major: number; minor: number } | null {
  const match = /^v?(\d+)\.(\d+)(\.\d+)?([-+].*)?$/.exec(text.trim())
  return match && { major: Number(match[1]), minor: Number(match[2]) }
}
