/**
 * Returns the character by which a shortcut is recognised. If a key types another script, this is the Latin letter in
 * its place: the K key of a Russian keyboard types "л", but Control+K still works.
 */
export function shortcutKey({ key, code }: KeyboardEvent): string {
  if (key < '\u0250') return key
  return code === 'Comma' ? ',' : code.replace('Key', '').toLowerCase()
}
