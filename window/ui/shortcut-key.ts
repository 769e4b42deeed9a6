/**
 * Returns the character to compare with a shortcut. If the pressed key types a letter that isn't Latin, returns the
 * Latin letter of the same key: the K key of a Russian keyboard types "л", but Control+K still works.
 */
export function getShortcutKey({ key, code }: KeyboardEvent): string {
  const isLatin = key < '\u0250'
  if (isLatin) return key
  if (code === 'Comma') return ','
  return code.replace('Key', '').toLowerCase()
}
