/**
 * What the editor kit would lose of a copied page or mail. It knows lines only by their elements, while pages also make them
 * by styles, and it takes each quote and each cell of a table for one line: the last word of a line would stick to the first
 * of the next.
 */

const HELD_TOGETHER = 'blockquote, td, th'
/** Lines in a browser, and none for the kit. */
const UNKNOWN_LINE = 'center, dt, legend, main, nav, summary:not(details > *)'
const LINE = `${HELD_TOGETHER}, ${UNKNOWN_LINE}, p, div, li, h1, h2, h3, h4, h5, h6, dd, pre, hr, section, article,
  aside, address, header, footer, form, fieldset, details, summary, figure, figcaption`
/** With a blank as this browser copies it, and without one as others leave it. */
const STYLED_AS_LINE = [': ', ':']
  .map((is) => `[style*="display${is}block"], [style*="display${is}flex"] > *, [style*="display${is}grid"] > *`)
  .join()
const KEEPS_LINES = /white-space(-collapse)?: *(pre|break-spaces)/

/** The same page, with its lines and small numbers in a form that the editor kit keeps. Messages have no quotes and tables. */
export function readyForEditor(page: string, { isMessage = false } = {}): string {
  const sheet = document.createElement('template') // where nothing is loaded and no script runs
  sheet.innerHTML = page
  const all = (selector: string) => sheet.content.querySelectorAll(selector)

  for (const unseen of all('style, script, title')) unseen.remove()
  // The kit would lose words in and around them.
  for (const foldable of all(`:is(${HELD_TOGETHER}, li) details`)) foldable.replaceWith(...foldable.childNodes)
  for (const part of isMessage ? all(`${HELD_TOGETHER}, table, thead, tbody, tfoot, tr`) : []) {
    const line = document.createElement('div')
    line.append(...part.childNodes)
    part.replaceWith(line)
  }
  for (const element of all(`:is(${STYLED_AS_LINE}):not(${LINE}), ${UNKNOWN_LINE}`)) {
    const line = document.createElement('div')
    element.replaceWith(line)
    line.append(element)
  }
  const lines = new Set<Element>() // with all that is around them
  for (const line of all(LINE)) {
    for (let part: Element | null = line; part && !lines.has(part); part = part.parentElement) lines.add(part)
  }
  for (const line of lines) wrapWordsBehind(line, lines)
  for (const text of textsIn(sheet.content)) {
    const style = text.parentElement?.closest('[style*="white-space"]')?.getAttribute('style') ?? ''
    if (!KEEPS_LINES.test(style)) continue
    text.replaceWith(...text.data.split('\n').flatMap((line, index) => (index > 0 ? [newLine(), line] : line)))
  }
  for (const number of all('sup, sub')) {
    const digits = number.matches('sup') ? '⁰¹²³⁴⁵⁶⁷⁸⁹' : '₀₁₂₃₄₅₆₇₈₉'
    if (/^\d+$/.test(number.textContent))
      number.textContent = number.textContent.replace(/\d/g, (digit) => digits.charAt(Number(digit)))
  }
  for (const list of all('ol')) keepNumbers(list as HTMLOListElement)
  for (const held of all(HELD_TOGETHER)) if (!held.parentElement?.closest(HELD_TOGETHER)) breakLines(held)
  return sheet.innerHTML
}

/** Loose words that follow a line: of "Hi Ben,<div>see you</div>at 8" the kit would make "see youat 8". */
function wrapWordsBehind(line: Element, lines: Set<Node>): void {
  const words = document.createElement('div')
  line.after(words)
  for (let next = words.nextSibling; next && !lines.has(next); next = words.nextSibling) words.append(next)
  if (!words.textContent.trim()) words.replaceWith(...words.childNodes)
}

/** The kit only counts up from a first number. So verses 16, 18 and 21 become lines that begin with their own. */
function keepNumbers(list: HTMLOListElement): void {
  const items = itemsOf(list)
  const step = list.reversed ? -1 : 1
  let number = (list.reversed && !list.hasAttribute('start') ? items.length : list.start) - step
  const numbers = items.map(({ value }) => {
    number = value || number + step
    return number
  })
  const [first = 1] = numbers
  if (numbers.every((number, index) => number === first + index)) {
    list.start = first
    return
  }
  for (const [index, item] of items.entries()) {
    const words = textsIn(item).find(({ data }) => data.trim())
    if (words) words.data = `${numbers[index]}. ${words.data.trimStart()}`
    const line = document.createElement('div')
    line.append(...item.childNodes)
    item.replaceWith(line)
  }
  list.replaceWith(...list.childNodes)
}

const itemsOf = (list: HTMLOListElement) => [...list.querySelectorAll<HTMLLIElement>(':scope > li')]

function breakLines(held: Element): void {
  const texts = textsIn(held).filter(({ data }) => data.trim())
  const lines = texts.map((text) => text.parentElement?.closest(LINE))
  for (const [index, text] of texts.entries()) {
    if (index > 0 && lines[index] === lines[index - 1]) continue
    text.data = numberOf(text) + text.data.trimStart()
    if (index > 0) text.before(newLine())
  }
  // The kit would join these once more, in another order, and lose what an item holds besides its first line.
  for (const line of held.querySelectorAll('p, ul, ol, li')) line.replaceWith(...line.childNodes)
}

/** What a list shows in front of its item, which is no item any more. */
function numberOf(text: Text): string {
  const item = text.parentElement?.closest('li')
  const list = item?.parentElement
  if (!item || !(list instanceof HTMLOListElement) || !item.textContent.trimStart().startsWith(text.data.trimStart()))
    return ''
  return `${list.start + itemsOf(list).indexOf(item)}. `
}

function textsIn(node: Node): Text[] {
  const texts: Text[] = []
  const walk = document.createTreeWalker(node, NodeFilter.SHOW_TEXT)
  for (let text = walk.nextNode(); text; text = walk.nextNode()) texts.push(text as Text)
  return texts
}

const newLine = () => document.createElement('br')
