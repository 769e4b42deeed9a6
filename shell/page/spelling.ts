import { runLast } from './events.ts'
import type { PageEnd } from './ipc.ts'
import { type Word, wordAt, wordsOf } from './words.ts'

const HIGHLIGHT = 'shell-misspelled'
const STYLE = `::highlight(${HIGHLIGHT}) { text-decoration: underline wavy 1px var(--color-danger, red) }`
/** The main process checks about ten words in a millisecond, and has others to serve. */
const WORDS_A_QUESTION = 100
const MOST_KNOWN_WORDS = 20_000

/**
 * Underlines misspelled words in editable text by highlights, which leave the editor's document as it is. Only text in
 * view is looked at, and only while the page has nothing else to do.
 */
export function markMisspelledWords({ onShell, tellShell }: PageEnd): void {
  const known = new Map<string, boolean>() // whether a word is misspelled
  const marks = new Highlight()
  let scheduled = false
  let asked: string[] = []
  let typing = false
  let wordInProgress = false

  const schedule = () => {
    if (scheduled) return
    scheduled = true
    setTimeout(() => requestIdleCallback(mark, { timeout: 2000 }), 300)
  }

  const mark = () => {
    scheduled = false
    wordInProgress = false
    const found = visibleWords()
    marks.clear()
    for (const place of found) {
      if (!known.get(place.word.text)) continue
      // The word that is being written gets its chance first.
      if (typing && endsAtCaret(place)) wordInProgress = true
      else marks.add(rangeOf(place))
    }
    if (asked.length > 0) return
    if (known.size > MOST_KNOWN_WORDS) known.clear()
    const unknown = new Set(found.map(({ word }) => word.text).filter((word) => !known.has(word)))
    asked = [...unknown].slice(0, WORDS_A_QUESTION)
    if (asked.length > 0) tellShell('check-words', asked)
  }

  onShell('words-checked', (misspelled) => {
    for (const word of asked) known.set(word, (misspelled as string[]).includes(word))
    asked = []
    requestIdleCallback(mark, { timeout: 2000 })
  })
  onShell('recheck-words', () => {
    known.clear()
    schedule()
  })

  CSS.highlights.set(HIGHLIGHT, marks)
  const style = new CSSStyleSheet()
  style.replaceSync(STYLE)
  document.adoptedStyleSheets.push(style)

  new MutationObserver(schedule).observe(document, {
    subtree: true,
    childList: true,
    characterData: true,
    attributeFilter: ['contenteditable', 'spellcheck'],
  })
  addEventListener('scroll', schedule, { capture: true, passive: true })
  addEventListener('resize', schedule)
  addEventListener('input', () => {
    typing = true
  })
  for (const type of ['keydown', 'pointerdown', 'focusout'] as const) {
    addEventListener(
      type,
      () => {
        typing = false
        if (wordInProgress) schedule()
      },
      true,
    )
  }
}

/** Reports the word under a right click, and types its replacement. */
export function watchClickedWord({ onShell, tellShell }: PageEnd, dev: boolean): void {
  let select: (() => boolean) | undefined
  runLast('contextmenu', (event) => {
    // The browser's own menu is of no use here; developers find "Inspect" in it.
    if (!dev || !event.shiftKey) event.preventDefault()
    const clicked = clickedWord(event)
    if (!clicked) return
    select = clicked.select
    tellShell('word', clicked.word, event.clientX, event.clientY)
  })
  onShell('replace-word', (text) => {
    // Once the text has changed, it would land wherever the cursor is.
    if (select?.()) document.execCommand('insertText', false, String(text))
  })
}

interface Place {
  node: Text
  word: Word
}

function visibleWords(): Place[] {
  const places: Place[] = []
  for (const root of document.querySelectorAll<HTMLElement>('[contenteditable]')) {
    if (root.parentElement?.isContentEditable) continue
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) =>
      node instanceof HTMLElement && !isChecked(node) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT,
    )
    if (!isChecked(root)) continue
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      if (node instanceof Text) for (const word of wordsOf(node.data)) places.push({ node, word })
    }
  }
  return places
}

function isChecked(element: HTMLElement): boolean {
  if (!element.isContentEditable || !element.spellcheck) return false
  const { top, bottom, left, right } = element.getBoundingClientRect()
  const hasNoBox = top === bottom && left === right // its children may have
  return hasNoBox || (bottom > 0 && top < innerHeight && right > 0 && left < innerWidth)
}

function endsAtCaret({ node, word }: Place): boolean {
  const selection = getSelection()
  return selection?.focusNode === node && selection.focusOffset === word.start + word.text.length
}

/** Ranges follow the text while it changes, until the next look. */
function rangeOf({ node, word }: Place): Range {
  const range = new Range()
  range.setStart(node, word.start)
  range.setEnd(node, word.start + word.text.length)
  return range
}

function clickedWord({ clientX: x, clientY: y }: MouseEvent): { word: string; select(): boolean } | undefined {
  const caret = document.caretPositionFromPoint(x, y)
  const node = caret?.offsetNode
  if (node instanceof HTMLTextAreaElement && !node.readOnly && !node.disabled) {
    const word = wordAt(node.value, caret?.offset ?? 0)
    return word && { word: word.text, select: () => selectInField(node, word) }
  }
  if (!(node instanceof Text) || !node.parentElement?.isContentEditable) return
  const word = wordAt(node.data, caret?.offset ?? 0)
  if (!word) return
  const range = rangeOf({ node, word })
  const isHit = [...range.getClientRects()].some(
    (box) => x >= box.left && x <= box.right && y >= box.top && y <= box.bottom,
  )
  return isHit ? { word: word.text, select: () => selectInText(range, word.text) } : undefined
}

/** Answers false when the word is no longer there. */
function selectInField(field: HTMLTextAreaElement, { text, start }: Word): boolean {
  if (field.value.slice(start, start + text.length) !== text) return false
  field.focus({ preventScroll: true })
  field.setSelectionRange(start, start + text.length)
  return true
}

function selectInText(range: Range, word: string): boolean {
  if (range.toString() !== word) return false
  range.startContainer.parentElement?.closest<HTMLElement>('[contenteditable]')?.focus({ preventScroll: true })
  const selection = getSelection()
  selection?.removeAllRanges()
  selection?.addRange(range)
  return true
}
