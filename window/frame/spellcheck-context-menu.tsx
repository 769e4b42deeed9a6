/** Will offer corrections for a misspelled word. */
export function SpellcheckContextMenu() {
  return null
}
