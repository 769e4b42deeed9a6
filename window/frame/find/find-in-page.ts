/**
 * Finds text on the visible page and highlights it. The browser draws the highlights itself (CSS Custom Highlight API),
 * so the elements of the page don't change.
 */

import { findTextIgnoringCase } from '#shared/highlight.ts'

const FIND_HIGHLIGHT_NAME = 'orvale-find'
const FIND_ACTIVE_HIGHLIGHT_NAME = 'orvale-find-active'

const findIgnoreSelector =
  'script, style, noscript, input, textarea, select, option, [hidden], [aria-hidden="true"], [data-find-in-page-ignore="true"]'

/**
 * Returns all matches in the order of the page. Each match is inside a single text node, so a word that is only partly
 * bold isn't found.
 */
export function findTextMatches(root: Node, query: string): Range[] {
  const searchText = query.trim()
  if (!searchText) return []
  const matches: Range[] = []
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  for (let textNode = walker.nextNode(); textNode; textNode = walker.nextNode()) {
    const ranges = findTextIgnoringCase(textNode.nodeValue ?? '', searchText)
    if (ranges.length === 0 || !isSearchable(textNode.parentElement)) continue
    for (const { start, end } of ranges) {
      const match = new Range()
      match.setStart(textNode, start)
      match.setEnd(textNode, end)
      matches.push(match)
    }
  }
  return matches
}

const isSearchable = (element: Element | null) =>
  element !== null && !element.closest(findIgnoreSelector) && element.checkVisibility({ visibilityProperty: true })

/**
 * Highlights all matches, and the active one in another colour. `activeNumber` is 1 for the first match, and 0 if none
 * is active.
 */
export function setFindHighlights(matches: Range[], activeNumber: number): void {
  clearFindHighlights()
  if (matches.length === 0) return
  const highlight = new Highlight()
  for (const match of matches) highlight.add(match) // a long page has too many matches for the constructor's arguments
  CSS.highlights?.set(FIND_HIGHLIGHT_NAME, highlight)
  const activeMatch = matches[activeNumber - 1]
  if (activeMatch) CSS.highlights?.set(FIND_ACTIVE_HIGHLIGHT_NAME, new Highlight(activeMatch))
}

export function clearFindHighlights(): void {
  CSS.highlights?.delete(FIND_HIGHLIGHT_NAME)
  CSS.highlights?.delete(FIND_ACTIVE_HIGHLIGHT_NAME)
}

export function scrollMatchIntoView(match: Range): void {
  match.startContainer.parentElement?.scrollIntoView({ behavior: 'smooth', block: 'center', inline: 'nearest' })
}

const MAX_SELECTION_LENGTH = 80

/**
 * Returns the selected text, so that the user can search for it. Returns an empty string if the selection is long or
 * has several lines.
 */
export function selectionAsFindQuery(): string {
  const selectedText = getSelection()?.toString().trim() ?? ''
  const hasSeveralLines = /[\r\n]/.test(selectedText)
  return hasSeveralLines || selectedText.length > MAX_SELECTION_LENGTH ? '' : selectedText
}
