/** What the editor kit takes as links, so that it shows what we store. */
const SCHEMES = ['http', 'https', 'ftp', 'ftps', 'mailto', 'tel', 'callto', 'sms', 'cid', 'xmpp']
const DEFAULT_SCHEME = 'https'

/** The address to store for what was typed, or null when it is none. */
export function normalizeLinkUrl(text: string): string | null {
  const typed = text.trim()
  if (!typed) return null
  const address = /^[a-z][a-z\d+.-]*:/i.test(typed) ? typed : `${DEFAULT_SCHEME}://${typed}`
  if (!URL.canParse(address)) return null
  return SCHEMES.includes(new URL(address).protocol.slice(0, -1)) ? address : null
}
