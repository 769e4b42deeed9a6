/**
 * Prepares copied HTML for BlockNote, which would otherwise lose line breaks: the last word of a line would run into
 * the first word of the next. There are two reasons:
 *
 * - BlockNote recognises lines only by their element, but web pages also create lines with CSS.
 * - It joins all lines within a quote or a table cell.
 */

const JOINED_ELEMENTS = 'blockquote, td, th'
/** Elements that are lines in a browser, but not for BlockNote. */
const UNRECOGNISED_LINES = 'center, dt, legend, main, nav, summary:not(details > *)'
const LINES = `${JOINED_ELEMENTS}, ${UNRECOGNISED_LINES}, p, div, li, h1, h2, h3, h4, h5, h6, dd, pre, hr, section, article,
  aside, address, header, footer, form, fieldset, details, summary, figure, figcaption`
/**
 * Elements that are lines because of their CSS. Chromium copies styles with a space after the colon, other browsers
 * without.
 */
const LINES_BY_STYLE = [': ', ':']
  .map((is) => `[style*="display${is}block"], [style*="display${is}flex"] > *, [style*="display${is}grid"] > *`)
  .join()
const KEEPS_LINE_BREAKS = /white-space(-collapse)?: *(pre|break-spaces)/

/**
 * Returns the HTML with its lines, list numbers, superscripts and subscripts in a form that BlockNote keeps. With
 * `isMessage`, quotes and tables become plain lines, since a chat message can't contain them.
 */
export function prepareCopiedHtml(html: string, { isMessage = false } = {}): string {
  const template = document.createElement('template') // loads no files and runs no scripts
  template.innerHTML = html
  const { content } = template
  for (const invisible of content.querySelectorAll('style, script, title')) invisible.remove()
  // BlockNote would lose text in and around collapsible sections here.
  const lostDetails = content.querySelectorAll(`:is(${JOINED_ELEMENTS}, li) details`)
  for (const details of lostDetails) details.replaceWith(...details.childNodes)
  if (isMessage) replaceQuotesAndTables(content)
  wrapLines(content)
  wrapTextBetweenLines(content)
  for (const text of findTextNodes(content)) keepLineBreaks(text)
  for (const number of content.querySelectorAll('sup, sub')) replaceSmallDigits(number)
  for (const list of content.querySelectorAll('ol')) keepListNumbers(list)
  for (const joined of content.querySelectorAll(JOINED_ELEMENTS)) {
    const isOutermost = !joined.parentElement?.closest(JOINED_ELEMENTS)
    if (isOutermost) insertLineBreaks(joined)
  }
  return template.innerHTML
}

function replaceQuotesAndTables(content: DocumentFragment): void {
  for (const part of content.querySelectorAll(`${JOINED_ELEMENTS}, table, thead, tbody, tfoot, tr`)) {
    const line = document.createElement('div')
    line.append(...part.childNodes)
    part.replaceWith(line)
  }
}

/** Puts each line that BlockNote wouldn't recognise into a `div`. */
function wrapLines(content: DocumentFragment): void {
  for (const element of content.querySelectorAll(`:is(${LINES_BY_STYLE}):not(${LINES}), ${UNRECOGNISED_LINES}`)) {
    const line = document.createElement('div')
    element.replaceWith(line)
    line.append(element)
  }
}

function wrapTextBetweenLines(content: DocumentFragment): void {
  const linesAndAncestors = new Set<Element>()
  for (const line of content.querySelectorAll(LINES)) {
    let element: Element | null = line
    while (element && !linesAndAncestors.has(element)) {
      linesAndAncestors.add(element)
      element = element.parentElement
    }
  }
  for (const line of linesAndAncestors) wrapTextAfter(line, linesAndAncestors)
}

/**
 * Wraps text that directly follows a line. Otherwise BlockNote would turn "Hi Ben,<div>see you</div>at 8" into "see
 * youat 8".
 */
function wrapTextAfter(line: Element, lines: Set<Node>): void {
  const wrapper = document.createElement('div')
  line.after(wrapper)
  for (let next = wrapper.nextSibling; next && !lines.has(next); next = wrapper.nextSibling) wrapper.append(next)
  if (!wrapper.textContent.trim()) wrapper.replaceWith(...wrapper.childNodes)
}

/** Replaces line breaks by elements if the browser would show them, as in preformatted text. */
function keepLineBreaks(text: Text): void {
  const style = text.parentElement?.closest('[style*="white-space"]')?.getAttribute('style') ?? ''
  if (!KEEPS_LINE_BREAKS.test(style)) return
  text.replaceWith(...text.data.split('\n').flatMap((line, index) => (index > 0 ? [createLineBreak(), line] : line)))
}

/** Writes superscript and subscript numbers with small digits, since BlockNote has no such styles. */
function replaceSmallDigits(number: Element): void {
  const digits = number.matches('sup') ? '⁰¹²³⁴⁵⁶⁷⁸⁹' : '₀₁₂₃₄₅₆₇₈₉'
  if (!/^\d+$/.test(number.textContent)) return
  number.textContent = number.textContent.replace(/\d/g, (digit) => digits.charAt(Number(digit)))
}

/**
 * Keeps the numbers of a list. BlockNote can only count up from the first number, so a list such as the verses 16, 18
 * and 21 becomes plain lines that start with their numbers.
 */
function keepListNumbers(list: HTMLOListElement): void {
  const items = listItemsOf(list)
  const step = list.reversed ? -1 : 1
  const numbers: number[] = []
  let nextNumber = list.reversed && !list.hasAttribute('start') ? items.length : list.start
  for (const { value } of items) {
    const number = value || nextNumber
    numbers.push(number)
    nextNumber = number + step
  }
  const [first = 1] = numbers
  if (numbers.every((number, index) => number === first + index)) {
    list.start = first
    return
  }
  for (const [index, item] of items.entries()) {
    const words = findTextNodes(item).find(({ data }) => data.trim())
    if (words) words.data = `${numbers[index]}. ${words.data.trimStart()}`
    const line = document.createElement('div')
    line.append(...item.childNodes)
    item.replaceWith(line)
  }
  list.replaceWith(...list.childNodes)
}

const listItemsOf = (list: HTMLOListElement) => [...list.querySelectorAll<HTMLLIElement>(':scope > li')]

/** Separates the lines within a quote or a table cell by line breaks, which BlockNote keeps. */
function insertLineBreaks(joined: Element): void {
  const texts = findTextNodes(joined).filter(({ data }) => data.trim())
  const lines = texts.map((text) => text.parentElement?.closest(LINES))
  for (const [index, text] of texts.entries()) {
    if (index > 0 && lines[index] === lines[index - 1]) continue
    text.data = getListNumber(text) + text.data.trimStart()
    if (index > 0) text.before(createLineBreak())
  }
  // BlockNote would rearrange the text of these elements, and lose everything after the first line of a list item.
  for (const line of joined.querySelectorAll('p, ul, ol, li')) line.replaceWith(...line.childNodes)
}

/**
 * Returns the number of the list item that starts with this text, or an empty string. It must become part of the text,
 * since the list itself isn't kept.
 */
function getListNumber(text: Text): string {
  const item = text.parentElement?.closest('li')
  const list = item?.parentElement
  if (!item || !(list instanceof HTMLOListElement) || !item.textContent.trimStart().startsWith(text.data.trimStart()))
    return ''
  return `${list.start + listItemsOf(list).indexOf(item)}. `
}

function findTextNodes(node: Node): Text[] {
  const texts: Text[] = []
  const walk = document.createTreeWalker(node, NodeFilter.SHOW_TEXT)
  for (let text = walk.nextNode(); text; text = walk.nextNode()) texts.push(text as Text)
  return texts
}

const createLineBreak = () => document.createElement('br')
