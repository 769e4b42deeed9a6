/**
 * Texts for bytes and back. `Buffer` silently skips what it can't read, so each text is accepted only if its bytes
 * give the same text again.
 */

export function toBase64(bytes: Buffer): string {
  return bytes.toString('base64')
}

/** Standard alphabet with padding, and nothing else: no white space, no URL-safe letters. */
export function fromBase64(text: string): Buffer {
  const bytes = Buffer.from(text, 'base64')
  if (bytes.toString('base64') !== text) throw new Error('[Crypto] Malformed base64 text')
  return bytes
}

export function hexToBytes(hex: string): Buffer {
  const bytes = Buffer.from(hex, 'hex')
  if (bytes.toString('hex') !== hex.toLowerCase()) throw new Error('[Crypto] Malformed hexadecimal text')
  return bytes
}

/** The backend may answer a text column as PostgreSQL writes bytes: backslashes, "x", two digits a character. */
export function decodeByteaHex(text: string): string {
  const prefix = /^\\+x/.exec(text)
  if (!prefix) return text
  try {
    return hexToBytes(text.slice(prefix[0].length)).toString('latin1')
  } catch {
    throw new Error('[Crypto] Malformed bytea value')
  }
}
