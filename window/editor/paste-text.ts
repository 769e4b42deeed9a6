import { Selection, type Transaction } from '@tiptap/pm/state'
import { contentToText, type EntryBlock } from '#shared/entry-document.ts'
import { prepareCopiedHtml } from './corrections/copied-html.ts'
import type { JournalBlockNoteEditor } from './schema.ts'

/**
 * Pastes text from other programs without changing its words. Returns false if there is no text, or if the text was
 * copied in an entry. BlockNote pastes such text itself.
 */
export function pasteHtmlOrText(editor: JournalBlockNoteEditor, data: DataTransfer | null): boolean {
  const isCopiedInEntry = data?.types.includes('blocknote/html')
  if (!data || isCopiedInEntry) return false
  const html = data.getData('text/html')
  const text = data.getData('text/plain').replace(/\r\n?/g, '\n')
  if (!html && !text) return false
  // Code editors copy the colours of their text as HTML. Paste only the text then.
  const isFromCodeEditor = data.types.includes('vscode-editor-data')
  pasteWithOuterWhitespace(editor, text, () => {
    if (html && !isFromCodeEditor) editor.pasteHTML(prepareCopiedHtml(html))
    else if (text) pastePlainText(editor, text)
  })
  return true
}

function pastePlainText(editor: JournalBlockNoteEditor, text: string): void {
  const markdown = replaceImagesWithLinks(text)
  if (canPasteAsMarkdown(editor, markdown)) editor.pasteMarkdown(markdown)
  else editor.pasteText(text)
}

/** An entry can't contain images from the web, so they become links with the same description. */
function replaceImagesWithLinks(markdown: string): string {
  const image = /!\[([^\]\n]*)\]\(([^)\s]+)[^)\n]*\)/g
  return markdown.replace(image, (_match, description: string, url: string) => `[${description || url}](${url})`)
}

/**
 * Calls `paste`, and then restores the whitespace at the start and end of the text. Pasting HTML or Markdown removes
 * this whitespace, and the first and last word would then run into the words around them.
 */
export function pasteWithOuterWhitespace<Result>(
  editor: Pick<JournalBlockNoteEditor, 'prosemirrorState' | 'transact'>,
  text: string,
  paste: () => Result,
): Result {
  const { from: pasteStart } = editor.prosemirrorState.selection
  const pasteTime = Date.now()
  const result = paste()
  editor.transact((transaction) => {
    // ProseMirror undoes changes together if they were made at nearly the same time. Give this change the time of the
    // paste, so that one undo reverts both, even if `paste` was slow.
    transaction.setTime(pasteTime)
    // If the user pastes a URL over selected words, the words become a link and stay selected. Deselect the words, or
    // the next keystroke would replace them.
    const cursorAfterPaste = Selection.near(transaction.selection.$to, -1)
    transaction.setSelection(cursorAfterPaste)
    restoreOuterWhitespace(transaction, pasteStart, text)
  })
  return result
}

/** Restores the spaces at both ends of the pasted text, which is between `pasteStart` and the cursor. */
function restoreOuterWhitespace(transaction: Transaction, pasteStart: number, text: string): void {
  const { $to: pasteEnd } = transaction.selection
  const endsAtLineEnd = pasteEnd.nodeAfter === null
  const startsAtLineEnd = transaction.doc.resolve(pasteStart).nodeAfter === null
  const pastedText = endsAtLineEnd ? text.replace(/[\r\n]+$/, '') : text
  const endsWithSpace = /\s$/.test(pastedText)
  const startsWithSpace = /^\s/.test(pastedText)
  // Begin at the end, so that the position of the start stays valid.
  if (endsWithSpace) insertMissingSpace(transaction, pasteEnd.pos)
  if (startsWithSpace && !startsAtLineEnd) insertMissingSpace(transaction, pasteStart)
}

function insertMissingSpace(transaction: Transaction, position: number): void {
  const { nodeBefore, nodeAfter } = transaction.doc.resolve(position)
  const isAfterWord = /\S$/.test(nodeBefore?.text ?? '')
  const isBeforeSpace = /^\s/.test(nodeAfter?.text ?? '')
  if (isAfterWord && !isBeforeSpace) transaction.insertText(' ', position)
}

/**
 * Whether the text can be pasted as Markdown without losing a word or number. Ordinary text often contains characters
 * that Markdown would interpret: "3. May" and "12. May" on two lines would become items 1 and 2 of a list, and "2*3*2"
 * would become "232".
 */
function canPasteAsMarkdown(editor: JournalBlockNoteEditor, text: string): boolean {
  const isInTable = editor.getTextCursorPosition().block.type === 'table'
  if (isInTable || AMBIGUOUS_SYNTAX.test(text)) return false
  const blocks = editor.tryParseMarkdownToBlocks(text)
  if (!canInsertUnchanged(editor, blocks)) return false
  const expectedText = removeSyntaxAtWordEdges(text.replace(HIDDEN_SYNTAX, ''))
  const keepsAllText = removeSyntaxAtWordEdges(getVisibleText(blocks)) === expectedText
  return keepsAllText
}

/** Whether the first block keeps its type and list number when the blocks are inserted at the cursor. */
function canInsertUnchanged(editor: JournalBlockNoteEditor, blocks: EntryBlock[]): boolean {
  const { block: cursorBlock, prevBlock } = editor.getTextCursorPosition()
  const firstType = blocks[0]?.type
  const startsWithList = firstType === 'numberedListItem'
  // If text is pasted after other words, its first line can't become a list item or a heading, and its "1." or "#"
  // would be lost.
  const isAfterText = Array.isArray(cursorBlock.content) && cursorBlock.content.length > 0
  const joinsCurrentLine = blocks.length === 1 || startsWithList
  const losesItsType = isAfterText && joinsCurrentLine && firstType !== 'paragraph'
  // Directly below a numbered list, new items would continue its numbers.
  const isBelowList = cursorBlock.type === 'paragraph' && prevBlock?.type === 'numberedListItem'
  const losesItsNumber = isBelowList && startsWithList
  return !losesItsType && !losesItsNumber
}

/**
 * Text that looks like Markdown but most likely means something else: the date "1. 1. 2027", a list of pros and cons
 * with "+" and "-", or the face "*_*".
 */
const AMBIGUOUS_SYNTAX = /^\s*(\d+\.\s+\d+\.|\+)\s|\*_\*(?!\S)/m

/** Markdown syntax that disappears from the visible text when it is pasted. */
const LINK_URL = /(?<=\])\(\w+:[^)\s]+\)/
const CHECKBOX = /(?<=^\s*[-*] )\[[ xX]\]/
const CODE_FENCE = /^\s*(```|~~~)(\S+(?=\s*$[\s\S]*^\s*\1))?\s*$/
const HIDDEN_SYNTAX = new RegExp([LINK_URL, CHECKBOX, CODE_FENCE].map(({ source }) => source).join('|'), 'gm')

/**
 * Returns the text that the editor shows, including the numbers of list items. A numbered list starts with 1. If other
 * blocks interrupt the list, its numbers continue after them.
 */
function getVisibleText(blocks: EntryBlock[]): string {
  let text = ''
  let number = 0
  let previousType: string | undefined
  for (const { type, props, content, children = [] } of blocks) {
    if (type === 'numberedListItem') {
      const continuesList = previousType === type || props?.start === number + 1
      number = continuesList ? number + 1 : 1
      text += `${number}. `
    }
    text += `${contentToText(content)}\n${getVisibleText(children)}`
    previousType = type
  }
  return text
}

/** Removes repeated whitespace, and characters at the edges of words that could be Markdown syntax. */
function removeSyntaxAtWordEdges(text: string): string {
  return text.replaceAll('|', ' ').replace(SYNTAX_AT_WORD_EDGES, '').replace(/\s+/g, ' ').trim()
}

const SYNTAX_CHARACTER = '[-*_~`#>+=:[\\]]'
/**
 * A syntax character between two of these characters is ordinary text, as in "2*3". Chinese, Japanese, Korean and Thai
 * letters are excluded: these languages don't put spaces around every word, so Markdown syntax can be directly between
 * their letters.
 */
const WORD_CHARACTER = String.raw`[\p{N}/\\^&@%$<]|(?![\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}\p{sc=Thai}])\p{L}`
const SYNTAX_BEFORE_WORD = `(?<!${SYNTAX_CHARACTER}|${WORD_CHARACTER})${SYNTAX_CHARACTER}+`
const SYNTAX_AFTER_WORD = `${SYNTAX_CHARACTER}+(?!${SYNTAX_CHARACTER}|${WORD_CHARACTER})`
const SYNTAX_AT_WORD_EDGES = new RegExp(`${SYNTAX_BEFORE_WORD}|${SYNTAX_AFTER_WORD}`, 'gu')
