import { DEFAULT_LINK_PROTOCOL, VALID_LINK_PROTOCOLS } from '@blocknote/core/extensions'

/** Returns the URL to store for the typed text, or null if the editor doesn't accept it as a link. */
export function normalizeLinkUrl(text: string): string | null {
  const typed = text.trim()
  if (!typed) return null
  const address = /^[a-z][a-z\d+.-]*:/i.test(typed) ? typed : `${DEFAULT_LINK_PROTOCOL}://${typed}`
  if (!URL.canParse(address)) return null
  return VALID_LINK_PROTOCOLS.includes(new URL(address).protocol.slice(0, -1)) ? address : null
}
