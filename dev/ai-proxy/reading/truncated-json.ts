/**
 * Parses JSON whose end may be missing. The program cuts off the end of a text that is too long for a model. The rules
 * then answer from the remaining text, as a model would.
 */
export function parseTruncatedJson<Value extends object>(text: string): Partial<Value> {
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

/**
 * Adds the missing quotation marks and brackets at the end of truncated JSON. `cut` also contains the value in which
 * the text was cut off, and may therefore be invalid. `whole` ends before this value.
 */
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
