/** Finds a text in what the window shows, and marks it without touching the page's own markup. */

import { findIgnoringCase } from '#shared/highlight.ts'

const ALL = 'orvale-find'
const ACTIVE = 'orvale-find-active'

const ignored =
  'script, style, noscript, input, textarea, select, option, [hidden], [aria-hidden="true"], [data-find-in-page-ignore="true"]'

/** In the order of the page. Words that formatting parts are not found as one, since a match lies within one piece of text. */
export function findTextMatches(root: Node, query: string): Range[] {
  const wanted = query.trim()
  if (!wanted) return []
  const matches: Range[] = []
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    const places = findIgnoringCase(text.nodeValue ?? '', wanted)
    if (places.length === 0 || !isShown(text.parentElement)) continue
    for (const { start, end } of places) {
      const match = new Range()
      match.setStart(text, start)
      match.setEnd(text, end)
      matches.push(match)
    }
  }
  return matches
}

const isShown = (element: Element | null) =>
  element !== null && !element.closest(ignored) && element.checkVisibility({ visibilityProperty: true })

/** `activeNumber` counts from 1. */
export function setFindHighlights(matches: Range[], activeNumber: number): void {
  clearFindHighlights()
  const active = matches[activeNumber - 1]
  if (matches.length > 0) CSS.highlights?.set(ALL, new Highlight(...matches))
  if (active) CSS.highlights?.set(ACTIVE, new Highlight(active))
}

export function clearFindHighlights(): void {
  CSS.highlights?.delete(ALL)
  CSS.highlights?.delete(ACTIVE)
}

export function scrollMatchIntoView(match: Range): void {
  match.startContainer.parentElement?.scrollIntoView({ behavior: 'smooth', block: 'center', inline: 'nearest' })
}

const LONGEST_SELECTION = 80

/** Empty when so much is selected that nobody would look for it. */
export function selectionAsFindQuery(): string {
  const selected = getSelection()?.toString().trim() ?? ''
  return selected.length > LONGEST_SELECTION || /[\r\n]/.test(selected) ? '' : selected
}
