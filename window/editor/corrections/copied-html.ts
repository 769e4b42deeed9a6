/**
 * Prepares copied HTML for BlockNote, which would otherwise lose line breaks: the last word of a line would run into
 * the first word of the next. There are two reasons:
 *
 * - BlockNote recognises lines only by their element, but web pages also create lines with CSS.
 * - It joins all lines within a quote or a table cell.
 */

const QUOTES_AND_CELLS = 'blockquote, td, th'
/** Elements that start a new line in a browser, but not in BlockNote. */
const UNRECOGNISED_LINES = 'center, dt, legend, main, nav, summary:not(details > *)'
const LINES = `${QUOTES_AND_CELLS}, ${UNRECOGNISED_LINES}, p, div, li, h1, h2, h3, h4, h5, h6, dd, pre, hr, section, article,
  aside, address, header, footer, form, fieldset, details, summary, figure, figcaption`
/**
 * Matches elements in copied HTML that start a new line because of their `style` attribute. Chromium writes this
 * attribute with a space after the colon, and other browsers write it without one.
 */
const LINES_BY_STYLE = [': ', ':']
  .map(
    (colon) =>
      `[style*="display${colon}block"], [style*="display${colon}flex"] > *, [style*="display${colon}grid"] > *`,
  )
  .join()
/**
 * Matches a `style` attribute that makes the browser show the line breaks of the text. Without such a style, the
 * browser shows them as spaces.
 */
const SHOWS_LINE_BREAKS = /white-space(-collapse)?: *(pre|break-spaces)/

const SUPERSCRIPT_DIGITS = '⁰¹²³⁴⁵⁶⁷⁸⁹'
const SUBSCRIPT_DIGITS = '₀₁₂₃₄₅₆₇₈₉'

/**
 * Returns the HTML with its lines, list numbers, superscripts and subscripts in a form that BlockNote keeps. With
 * `isMessage`, quotes and tables become plain lines, since a chat message can't contain them.
 */
export function prepareCopiedHtml(html: string, { isMessage = false } = {}): string {
  const template = document.createElement('template') // loads no files and runs no scripts
  template.innerHTML = html
  const { content } = template
  removeInvisibleElements(content)
  unwrapNestedDetails(content)
  if (isMessage) replaceQuotesAndTables(content)
  wrapLinesInDivs(content)
  wrapTextBetweenLines(content)
  replaceVisibleLineBreaks(content)
  replaceSuperscriptsAndSubscripts(content)
  keepListNumbers(content)
  separateLinesInQuotesAndCells(content)
  return template.innerHTML
}

function removeInvisibleElements(content: DocumentFragment): void {
  for (const element of content.querySelectorAll('style, script, title')) element.remove()
}

/** Unwraps collapsible sections where BlockNote would lose the text in and around them. */
function unwrapNestedDetails(content: DocumentFragment): void {
  for (const details of content.querySelectorAll(`:is(${QUOTES_AND_CELLS}, li) details`)) unwrap(details)
}

function replaceQuotesAndTables(content: DocumentFragment): void {
  const elements = content.querySelectorAll(`${QUOTES_AND_CELLS}, table, thead, tbody, tfoot, tr`)
  for (const element of elements) replaceWithDiv(element)
}

function wrapLinesInDivs(content: DocumentFragment): void {
  for (const line of content.querySelectorAll(`:is(${LINES_BY_STYLE}):not(${LINES}), ${UNRECOGNISED_LINES}`)) {
    const wrapper = document.createElement('div')
    line.replaceWith(wrapper)
    wrapper.append(line)
  }
}

function wrapTextBetweenLines(content: DocumentFragment): void {
  const linesAndAncestors = findLinesAndAncestors(content)
  for (const element of linesAndAncestors) wrapTextAfter(element, linesAndAncestors)
}

function findLinesAndAncestors(content: DocumentFragment): Set<Element> {
  const linesAndAncestors = new Set<Element>()
  for (const line of content.querySelectorAll(LINES)) {
    let element: Element | null = line
    while (element && !linesAndAncestors.has(element)) {
      linesAndAncestors.add(element)
      element = element.parentElement
    }
  }
  return linesAndAncestors
}

/**
 * Wraps the text that follows an element, up to the next line element. BlockNote would otherwise join the last two
 * lines of "Hi Ben,<div>see you</div>at 8" into "see youat 8".
 */
function wrapTextAfter(element: Element, linesAndAncestors: Set<Node>): void {
  const wrapper = document.createElement('div')
  element.after(wrapper)
  while (wrapper.nextSibling && !linesAndAncestors.has(wrapper.nextSibling)) wrapper.append(wrapper.nextSibling)
  const hasText = wrapper.textContent.trim() !== ''
  if (!hasText) unwrap(wrapper)
}

/** Replaces the line breaks of preformatted text by `br` elements. */
function replaceVisibleLineBreaks(content: DocumentFragment): void {
  for (const text of findTextNodes(content)) {
    const style = text.parentElement?.closest('[style*="white-space"]')?.getAttribute('style') ?? ''
    if (!SHOWS_LINE_BREAKS.test(style)) continue
    const [firstLine = '', ...otherLines] = text.data.split('\n')
    text.replaceWith(firstLine, ...otherLines.flatMap((line) => [createLineBreak(), line]))
  }
}

/** Writes superscript and subscript numbers with Unicode's small digits, since BlockNote has no such styles. */
function replaceSuperscriptsAndSubscripts(content: DocumentFragment): void {
  for (const element of content.querySelectorAll('sup, sub')) {
    const isNumber = /^\d+$/.test(element.textContent)
    if (!isNumber) continue
    const smallDigits = element.matches('sup') ? SUPERSCRIPT_DIGITS : SUBSCRIPT_DIGITS
    element.textContent = element.textContent.replace(/\d/g, (digit) => smallDigits.charAt(Number(digit)))
  }
}

/**
 * Keeps the numbers of all lists. BlockNote can only count up from the first number, so a list such as the verses 16,
 * 18 and 21 becomes plain lines that start with their numbers.
 */
function keepListNumbers(content: DocumentFragment): void {
  for (const list of content.querySelectorAll('ol')) {
    const numbers = getItemNumbers(list)
    const [firstNumber = 1] = numbers
    const countsUp = numbers.every((number, index) => number === firstNumber + index)
    if (countsUp) list.start = firstNumber
    else replaceListWithLines(list, numbers)
  }
}

/** Returns the number that a browser shows for each item of the list. */
function getItemNumbers(list: HTMLOListElement): number[] {
  const items = getListItems(list)
  const countsDownToOne = list.reversed && !list.hasAttribute('start')
  const numbers: number[] = []
  let nextNumber = countsDownToOne ? items.length : list.start
  for (const item of items) {
    const number = item.value || nextNumber
    numbers.push(number)
    nextNumber = list.reversed ? number - 1 : number + 1
  }
  return numbers
}

function replaceListWithLines(list: HTMLOListElement, numbers: number[]): void {
  for (const [index, item] of getListItems(list).entries()) {
    const firstText = findTextNodes(item).find(({ data }) => data.trim())
    if (firstText) firstText.data = `${numbers[index]}. ${firstText.data.trimStart()}`
    replaceWithDiv(item)
  }
  unwrap(list)
}

function separateLinesInQuotesAndCells(content: DocumentFragment): void {
  for (const element of content.querySelectorAll(QUOTES_AND_CELLS)) {
    const isOutermost = !element.parentElement?.closest(QUOTES_AND_CELLS)
    if (isOutermost) flattenIntoLines(element)
  }
}

/**
 * Turns the paragraphs and lists of a quote or table cell into plain lines with `br` elements between them, because
 * BlockNote would otherwise join the lines.
 */
function flattenIntoLines(quoteOrCell: Element): void {
  for (const [index, firstText] of findFirstTextOfEachLine(quoteOrCell).entries()) {
    firstText.data = getListNumber(firstText) + firstText.data.trimStart()
    if (index > 0) firstText.before(createLineBreak())
  }
  // Unwrap these elements, because BlockNote would rearrange their text, and lose everything after the first line of a
  // list item.
  for (const element of quoteOrCell.querySelectorAll('p, ul, ol, li')) unwrap(element)
}

function findFirstTextOfEachLine(quoteOrCell: Element): Text[] {
  const firstTexts: Text[] = []
  let previousLine: Element | null | undefined
  for (const text of findTextNodes(quoteOrCell)) {
    const line = text.parentElement?.closest(LINES)
    const isBlank = text.data.trim() === ''
    if (isBlank || line === previousLine) continue
    firstTexts.push(text)
    previousLine = line
  }
  return firstTexts
}

/**
 * Returns the number of the list item that starts with this text, or an empty string. The number must become part of
 * the text, since the list itself isn't kept.
 */
function getListNumber(text: Text): string {
  const item = text.parentElement?.closest('li')
  const list = item?.parentElement
  if (!item || !(list instanceof HTMLOListElement)) return ''
  const isStartOfItem = item.textContent.trimStart().startsWith(text.data.trimStart())
  return isStartOfItem ? `${list.start + getListItems(list).indexOf(item)}. ` : ''
}

const getListItems = (list: HTMLOListElement) => [...list.querySelectorAll<HTMLLIElement>(':scope > li')]

function findTextNodes(node: Node): Text[] {
  const texts: Text[] = []
  const walker = document.createTreeWalker(node, NodeFilter.SHOW_TEXT)
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  return texts
}

const createLineBreak = () => document.createElement('br')

const unwrap = (element: Element) => element.replaceWith(...element.childNodes)

function replaceWithDiv(element: Element): void {
  const div = document.createElement('div')
  div.append(...element.childNodes)
  element.replaceWith(div)
}
