/**
 * Reads JSON whose end is missing: what is too long for a model loses its last words before it is sent. Whatever stands in
 * front of the cut is answered, as a model would.
 */
export function readCutJson<Value extends object>(text: string): Partial<Value> {
  try {
    return JSON.parse(text)
  } catch {
    const { whole, cut } = findEnds(text)
    try {
      return JSON.parse(cut)
    } catch {
      return JSON.parse(whole)
    }
  }
}

/** The text as far as its last whole value, and with the words that were cut; both with all ends that are missing. */
function findEnds(text: string): { whole: string; cut: string } {
  const open: string[] = []
  let whole = ''
  let isInText = false
  for (let at = 0; at < text.length; at++) {
    const letter = text[at]
    if (letter === '\\') at++
    else if (letter === '"') isInText = !isInText
    else if (isInText) continue
    else if (letter === '{' || letter === '[') {
      open.unshift(letter === '{' ? '}' : ']')
      whole = text.slice(0, at + 1) + open.join('')
    } else if (letter === '}' || letter === ']') open.shift()
    else if (letter === ',') whole = text.slice(0, at) + open.join('')
  }
  const kept = text.replace(/\\(?:u[\da-f]{0,3})?$/i, '')
  return { whole, cut: kept + (isInText ? '"' : '') + open.join('') }
}
