/**
 * Returns the character that a shortcut is compared with. For a key that types another script, this is the Latin letter
 * in its place: the K key of a Russian keyboard types "л", but Control+K still works.
 */
export function getShortcutKey({ key, code }: KeyboardEvent): string {
  const isLatin = key < '\u0250'
  if (isLatin) return key
  if (code === 'Comma') return ','
  return code.replace('Key', '').toLowerCase()
}
