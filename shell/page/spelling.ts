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
export function underlineMisspelledWords(connection: MainConnection): void {
  const style = new CSSStyleSheet()
  style.replaceSync(STYLE)
  document.adoptedStyleSheets.push(style)

  const underliner = new WordUnderliner(connection)
  const updateSoon = () => underliner.updateSoon()
  new MutationObserver(updateSoon).observe(document, {
    subtree: true,
    childList: true,
    characterData: true,
    attributeFilter: ['contenteditable', 'spellcheck'],
  })
  addEventListener('scroll', updateSoon, { capture: true, passive: true })
  addEventListener('resize', updateSoon)
  addEventListener('input', () => underliner.handleTyping())
  for (const type of ['keydown', 'pointerdown', 'focusout'] as const) {
    addEventListener(type, () => underliner.handleTypingEnd(), true)
  }
}

class WordUnderliner {
  readonly #sendToShell: MainConnection['sendToShell']
  readonly #highlight = new Highlight()
  /** The words checked so far, and whether they are misspelled. */
  readonly #checkedWords = new Map<string, boolean>()
  /** The words that the shell is checking now. */
  #requestedWords: string[] = []
  #isUpdateScheduled = false
  #isTyping = false
  /** True while a misspelled word isn't underlined yet, because the user is still typing it. */
  #isWordUnfinished = false

  constructor({ onShellMessage, sendToShell }: MainConnection) {
    this.#sendToShell = sendToShell
    CSS.highlights.set(HIGHLIGHT, this.#highlight)
    onShellMessage('words-checked', (misspelled) => this.#handleCheckedWords(misspelled as string[]))
    onShellMessage('recheck-words', () => {
      this.#checkedWords.clear()
      this.updateSoon()
    })
  }

  updateSoon(): void {
    if (this.#isUpdateScheduled) return
    this.#isUpdateScheduled = true
    setTimeout(() => this.#updateWhenIdle(), 300)
  }

  handleTyping(): void {
    this.#isTyping = true
  }

  handleTypingEnd(): void {
    this.#isTyping = false
    if (this.#isWordUnfinished) this.updateSoon()
  }

  #updateWhenIdle(): void {
    requestIdleCallback(() => this.#update(), { timeout: 2000 })
  }

  #update(): void {
    this.#isUpdateScheduled = false
    const positions = findWordsToCheck()
    this.#underline(positions)
    if (this.#requestedWords.length === 0) this.#checkNewWords(positions)
  }

  #underline(positions: WordPosition[]): void {
    this.#highlight.clear()
    this.#isWordUnfinished = false
    for (const position of positions) {
      const isMisspelled = this.#checkedWords.get(position.word.text)
      if (!isMisspelled) continue
      const isUnfinished = this.#isTyping && endsAtCaret(position)
      if (isUnfinished) this.#isWordUnfinished = true
      else this.#highlight.add(createRange(position))
    }
  }

  #checkNewWords(positions: WordPosition[]): void {
    if (this.#checkedWords.size > MAX_CHECKED_WORDS) this.#checkedWords.clear()
    const newWords = new Set<string>()
    for (const { word } of positions) if (!this.#checkedWords.has(word.text)) newWords.add(word.text)
    this.#requestedWords = [...newWords].slice(0, MAX_WORDS_PER_REQUEST)
    if (this.#requestedWords.length > 0) this.#sendToShell('check-words', this.#requestedWords)
  }

  #handleCheckedWords(misspelledWords: string[]): void {
    for (const word of this.#requestedWords) this.#checkedWords.set(word, misspelledWords.includes(word))
    this.#requestedWords = []
    this.#updateWhenIdle()
  }
}

/** Notifies the shell which word was right-clicked, and replaces that word if the shell asks for it. */
export function handleRightClickedWords({ onShellMessage, sendToShell }: MainConnection, dev: boolean): void {
  let selectClickedWord: (() => boolean) | undefined
  addLastListener('contextmenu', (event) => {
    // Suppress the browser's own menu. Developers can open it with Shift, because it contains "Inspect".
    if (!dev || !event.shiftKey) event.preventDefault()
    const clicked = findClickedWord(event)
    if (!clicked) return
    selectClickedWord = clicked.select
    sendToShell('word-clicked', clicked.word, event.clientX, event.clientY)
  })
  onShellMessage('replace-word', (text) => {
    // Insert the text only if the clicked word could be selected. If the word has been removed, the text would be
    // inserted at the cursor.
    if (selectClickedWord?.()) document.execCommand('insertText', false, String(text))
  })
}

interface WordPosition {
  node: Text
  word: Word
}

function findWordsToCheck(): WordPosition[] {
  const positions: WordPosition[] = []
  for (const root of document.querySelectorAll<HTMLElement>('[contenteditable]')) {
    const isNested = root.parentElement?.isContentEditable
    if (isNested || !shouldSpellcheck(root)) continue
    for (const node of findTextsToCheck(root)) {
      for (const word of findWords(node.data)) positions.push({ node, word })
    }
  }
  return positions
}

function findTextsToCheck(root: HTMLElement): Text[] {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) => {
    const isSkipped = node instanceof HTMLElement && !shouldSpellcheck(node)
    return isSkipped ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT
  })
  const texts: Text[] = []
  while (walker.nextNode()) if (walker.currentNode instanceof Text) texts.push(walker.currentNode)
  return texts
}

function shouldSpellcheck(element: HTMLElement): boolean {
  if (!element.isContentEditable || !element.spellcheck) return false
  const { top, bottom, left, right } = element.getBoundingClientRect()
  const onlyChildrenCanBeVisible = top === bottom && left === right // the element itself has no size
  const isInWindow = bottom > 0 && top < innerHeight && right > 0 && left < innerWidth
  return onlyChildrenCanBeVisible || isInWindow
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

interface ClickedWord {
  word: string
  /** Selects the word. Returns false if it is no longer in the text. */
  select(): boolean
}

function findClickedWord({ clientX: x, clientY: y }: MouseEvent): ClickedWord | undefined {
  const caret = document.caretPositionFromPoint(x, y)
  if (!caret) return undefined
  const { offsetNode: node, offset } = caret
  if (node instanceof HTMLTextAreaElement && !node.readOnly && !node.disabled) {
    const word = findWordAt(node.value, offset)
    return word && { word: word.text, select: () => selectInFieldIfUnchanged(node, word) }
  }
  if (!(node instanceof Text) || !node.parentElement?.isContentEditable) return undefined
  const word = findWordAt(node.data, offset)
  if (!word) return undefined
  // The browser also finds a word if the user clicked beside the word. Ignore such clicks.
  const range = createRange({ node, word })
  const isHit = [...range.getClientRects()].some((box) => containsPoint(box, x, y))
  return isHit ? { word: word.text, select: () => selectRangeIfUnchanged(range, word.text) } : undefined
}

const containsPoint = ({ left, right, top, bottom }: DOMRect, x: number, y: number) =>
  x >= left && x <= right && y >= top && y <= bottom

function selectInFieldIfUnchanged(field: HTMLTextAreaElement, { text, start }: Word): boolean {
  const end = start + text.length
  if (field.value.slice(start, end) !== text) return false
  field.focus({ preventScroll: true })
  field.setSelectionRange(start, end)
  return true
}

function selectRangeIfUnchanged(range: Range, word: string): boolean {
  if (range.toString() !== word) return false
  range.startContainer.parentElement?.closest<HTMLElement>('[contenteditable]')?.focus({ preventScroll: true })
  const selection = getSelection()
  selection?.removeAllRanges()
  selection?.addRange(range)
  return true
}
