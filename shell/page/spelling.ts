import { addLastListener } from './events.ts'
import type { MainConnection } from './main-connection.ts'
import { findWordAt, findWords, type Word } from './words.ts'

const HIGHLIGHT = 'shell-misspelled'
const STYLE = `::highlight(${HIGHLIGHT}) { text-decoration: underline wavy 1px var(--color-danger, red) }`

/** Limits a request. Checking ten words takes about a millisecond, and other requests wait in the meantime. */
const MAX_WORDS_PER_REQUEST = 100
const MAX_CHECKED_WORDS = 20_000

/**
 * Underlines misspelled words in editable text. Uses CSS highlights, which don't change the editor's document. Checks
 * only visible text, and only while the page is idle.
 */
export function underlineMisspelledWords({ onShellMessage, sendToShell }: MainConnection): void {
  const checkedWords = new Map<string, boolean>() // the words checked so far, and whether they are misspelled
  const highlight = new Highlight()
  let isScheduled = false
  let requestedWords: string[] = []
  let isTyping = false
  let isWordUnfinished = false

  const schedule = () => {
    if (isScheduled) return
    isScheduled = true
    setTimeout(() => requestIdleCallback(updateHighlight, { timeout: 2000 }), 300)
  }

  const updateHighlight = () => {
    isScheduled = false
    isWordUnfinished = false
    const positions = findVisibleWords()
    highlight.clear()
    for (const position of positions) {
      if (!checkedWords.get(position.word.text)) continue
      // Don't underline a word while the user is still typing it.
      if (isTyping && endsAtCaret(position)) isWordUnfinished = true
      else highlight.add(createRange(position))
    }
    if (requestedWords.length > 0) return
    if (checkedWords.size > MAX_CHECKED_WORDS) checkedWords.clear()
    const unknown = new Set(positions.map(({ word }) => word.text).filter((word) => !checkedWords.has(word)))
    requestedWords = [...unknown].slice(0, MAX_WORDS_PER_REQUEST)
    if (requestedWords.length > 0) sendToShell('check-words', requestedWords)
  }

  onShellMessage('words-checked', (misspelled) => {
    for (const word of requestedWords) checkedWords.set(word, (misspelled as string[]).includes(word))
    requestedWords = []
    requestIdleCallback(updateHighlight, { timeout: 2000 })
  })
  onShellMessage('recheck-words', () => {
    checkedWords.clear()
    schedule()
  })

  CSS.highlights.set(HIGHLIGHT, highlight)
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
    isTyping = true
  })
  for (const type of ['keydown', 'pointerdown', 'focusout'] as const) {
    addEventListener(
      type,
      () => {
        isTyping = false
        if (isWordUnfinished) schedule()
      },
      true,
    )
  }
}

/** Tells the shell which word was right-clicked, and replaces that word if the shell asks for it. */
export function handleClickedWords({ onShellMessage, sendToShell }: MainConnection, dev: boolean): void {
  let select: (() => boolean) | undefined
  addLastListener('contextmenu', (event) => {
    // Suppress the browser's own menu. Developers can open it with Shift, because it contains "Inspect".
    if (!dev || !event.shiftKey) event.preventDefault()
    const clicked = findClickedWord(event)
    if (!clicked) return
    select = clicked.select
    sendToShell('word-clicked', clicked.word, event.clientX, event.clientY)
  })
  onShellMessage('replace-word', (text) => {
    // Only insert the text if the word is still there and selected. Otherwise it would end up at the cursor.
    if (select?.()) document.execCommand('insertText', false, String(text))
  })
}

interface WordPosition {
  node: Text
  word: Word
}

function findVisibleWords(): WordPosition[] {
  const positions: WordPosition[] = []
  for (const root of document.querySelectorAll<HTMLElement>('[contenteditable]')) {
    if (root.parentElement?.isContentEditable) continue
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) =>
      node instanceof HTMLElement && !shouldCheck(node) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT,
    )
    if (!shouldCheck(root)) continue
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      if (node instanceof Text) for (const word of findWords(node.data)) positions.push({ node, word })
    }
  }
  return positions
}

function shouldCheck(element: HTMLElement): boolean {
  if (!element.isContentEditable || !element.spellcheck) return false
  const { top, bottom, left, right } = element.getBoundingClientRect()
  const hasNoBox = top === bottom && left === right // its children may still be visible
  return hasNoBox || (bottom > 0 && top < innerHeight && right > 0 && left < innerWidth)
}

function endsAtCaret({ node, word }: WordPosition): boolean {
  const selection = getSelection()
  return selection?.focusNode === node && selection.focusOffset === word.start + word.text.length
}

/** The browser moves a range when the text around it changes, so the underline stays right until the next check. */
function createRange({ node, word }: WordPosition): Range {
  const range = new Range()
  range.setStart(node, word.start)
  range.setEnd(node, word.start + word.text.length)
  return range
}

function findClickedWord({ clientX: x, clientY: y }: MouseEvent): { word: string; select(): boolean } | undefined {
  const caret = document.caretPositionFromPoint(x, y)
  const node = caret?.offsetNode
  if (node instanceof HTMLTextAreaElement && !node.readOnly && !node.disabled) {
    const word = findWordAt(node.value, caret?.offset ?? 0)
    return word && { word: word.text, select: () => selectInField(node, word) }
  }
  if (!(node instanceof Text) || !node.parentElement?.isContentEditable) return
  const word = findWordAt(node.data, caret?.offset ?? 0)
  if (!word) return
  const range = createRange({ node, word })
  const isHit = [...range.getClientRects()].some(
    (box) => x >= box.left && x <= box.right && y >= box.top && y <= box.bottom,
  )
  return isHit ? { word: word.text, select: () => selectInText(range, word.text) } : undefined
}

/** Selects the word. Returns false if it is no longer there. */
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
