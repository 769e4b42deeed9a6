import { DEFAULT_LINK_PROTOCOL, VALID_LINK_PROTOCOLS } from '@blocknote/core/extensions'

/** Returns the URL to store for the typed text, or null if the editor doesn't accept it as a link. */
export function normalizeLinkUrl(text: string): string | null {
  const typedUrl = text.trim()
  if (!typedUrl) return null
  const hasProtocol = /^[a-z][a-z\d+.-]*:/i.test(typedUrl)
  const url = hasProtocol ? typedUrl : `${DEFAULT_LINK_PROTOCOL}://${typedUrl}`
  if (!URL.canParse(url)) return null
  const protocol = new URL(url).protocol.slice(0, -1) // without the colon
  return VALID_LINK_PROTOCOLS.includes(protocol) ? url : null
}
