/**
 * Parses JSON whose end may be missing. The program cuts off the end of a text that is too long for a model, and the
 * service then answers from the remaining text, as a model would.
 */
export function parseTruncatedJson<Value extends object>(text: string): Partial<Value> {
  try {
    return JSON.parse(text)
  } catch {
    const { withLastValue, withoutLastValue } = closeTruncatedJson(text)
    try {
      return JSON.parse(withLastValue)
    } catch {
      return JSON.parse(withoutLastValue)
    }
  }
}

/**
 * Closes the open strings and brackets of truncated JSON. Returns two versions: one keeps the incomplete last value and
 * may still be invalid, and the other leaves this value out.
 */
function closeTruncatedJson(text: string): { withLastValue: string; withoutLastValue: string } {
  const { isInString, missingBrackets, withoutLastValue } = findJsonEnding(text)
  const withoutHalfEscape = text.replace(/\\(?:u[\da-f]{0,3})?$/i, '')
  const missingQuote = isInString ? '"' : ''
  return { withLastValue: withoutHalfEscape + missingQuote + missingBrackets, withoutLastValue }
}

/** Finds the quotation mark and the brackets that are missing at the end of truncated JSON. */
function findJsonEnding(text: string) {
  let isInString = false
  let missingBrackets = '' // closes all brackets that are open
  let withoutLastValue = '' // valid JSON with the text before the last value
  for (let index = 0; index < text.length; index++) {
    const character = text[index]
    if (character === '\\') {
      index++ // skip the escaped character
      continue
    }
    if (character === '"') isInString = !isInString
    if (isInString) continue

    if (character === '{' || character === '[') {
      missingBrackets = (character === '{' ? '}' : ']') + missingBrackets
      withoutLastValue = text.slice(0, index + 1) + missingBrackets
    }
    if (character === '}' || character === ']') missingBrackets = missingBrackets.slice(1)
    if (character === ',') withoutLastValue = text.slice(0, index) + missingBrackets
  }
  return { isInString, missingBrackets, withoutLastValue }
}
