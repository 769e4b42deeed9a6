/** What a shortcut goes by. A key that writes another script counts by its place: Control+K is Control+Л in Russian. */
export function shortcutKey({ key, code }: KeyboardEvent): string {
  if (key < '\u0250') return key
  return code === 'Comma' ? ',' : code.replace('Key', '').toLowerCase()
}
