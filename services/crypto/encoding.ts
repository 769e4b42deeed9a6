/**
 * Converts bytes to text and back. `Buffer` silently skips invalid characters when it decodes a text. So the decoding
 * functions encode the bytes again, and throw an error if this doesn't give the original text.
 */

export function toBase64(bytes: Buffer): string {
  return bytes.toString('base64')
}

/** Accepts only the standard alphabet with padding. Spaces, line breaks and URL-safe base64 are errors. */
export function fromBase64(text: string): Buffer {
  const bytes = Buffer.from(text, 'base64')
  const isValid = bytes.toString('base64') === text
  if (!isValid) throw new Error('[Crypto] Malformed base64 text')
  return bytes
}

export function hexToBytes(hex: string): Buffer {
  const bytes = Buffer.from(hex, 'hex')
  const isValid = bytes.toString('hex') === hex.toLowerCase()
  if (!isValid) throw new Error('[Crypto] Malformed hexadecimal text')
  return bytes
}

/**
 * Decodes a text that the backend has sent in PostgreSQL's format for bytes, such as "\x4f56" for "OV". The text can
 * begin with more than one backslash. Any other text is returned unchanged.
 */
export function decodeByteaHex(text: string): string {
  const [prefix] = /^\\+x/.exec(text) ?? []
  if (!prefix) return text
  const hex = text.slice(prefix.length)
  try {
    return hexToBytes(hex).toString('latin1')
  } catch {
    throw new Error('[Crypto] Malformed bytea value')
  }
}
