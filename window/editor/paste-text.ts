import { Selection } from '@tiptap/pm/state'
import { contentToText, type EntryBlock } from '#shared/entry-document.ts'
import { prepareCopiedHtml } from './corrections/copied-html.ts'
import type { JournalBlockNoteEditor } from './schema.ts'

/**
 * Pastes text from other programs without changing its words. Returns false if there is no text, or if it was copied in
 * an entry, which BlockNote handles by itself.
 */
export function pasteText(editor: JournalBlockNoteEditor, data: DataTransfer | null): boolean {
  const html = data?.getData('text/html')
  const text = data?.getData('text/plain').replace(/\r\n?/g, '\n')
  if (!data || (!html && !text) || data.types.includes('blocknote/html')) return false
  pasteWithOuterWhitespace(editor, text ?? '', () => {
    // Code editors copy the colours of their text as HTML. Paste only the text then.
    if (html && !data.types.includes('vscode-editor-data')) editor.pasteHTML(prepareCopiedHtml(html))
    else if (text) pastePlainText(editor, text)
  })
  return true
}

function pastePlainText(editor: JournalBlockNoteEditor, text: string): void {
  // An entry can't contain images from the web, so they become links with the same description.
  const markdown = text.replace(
    /!\[([^\]\n]*)\]\(([^)\s]+)[^)\n]*\)/g,
    (_image, name: string, address: string) => `[${name || address}](${address})`,
  )
  if (canReadAsMarkdown(editor, markdown)) editor.pasteMarkdown(markdown)
  else editor.pasteText(text)
}

/**
 * Calls `paste`, and then restores the whitespace at the start and end of the text. HTML and Markdown lose it, so that
 * the first and last word would run into the words around them.
 */
export function pasteWithOuterWhitespace<Result>(
  editor: Pick<JournalBlockNoteEditor, 'prosemirrorState' | 'transact'>,
  text: string,
  paste: () => Result,
): Result {
  const { from } = editor.prosemirrorState.selection
  const startedAt = Date.now()
  const result = paste()
  editor.transact((transaction) => {
    // ProseMirror groups changes by time. With this time, one undo reverts both changes, even if `paste` was slow.
    transaction.setTime(startedAt)
    const addSpace = (position: number) => {
      const { nodeBefore, nodeAfter } = transaction.doc.resolve(position)
      if (/\S$/.test(nodeBefore?.text ?? '') && !/^\s/.test(nodeAfter?.text ?? ''))
        transaction.insertText(' ', position)
    }
    // A URL that is pasted over selected words turns them into a link. Deselect them, or the next keystroke would
    // replace them.
    transaction.setSelection(Selection.near(transaction.selection.$to, -1))
    const { to, $to } = transaction.selection
    const pastedText = $to.nodeAfter ? text : text.replace(/[\r\n]+$/, '') // the line ends here anyway
    if (/\s$/.test(pastedText)) addSpace(to)
    if (/^\s/.test(pastedText) && transaction.doc.resolve(from).nodeAfter) addSpace(from)
  })
  return result
}

/**
 * Whether the text can be pasted as Markdown without losing a word or number. Ordinary text often contains the same
 * characters: "3. May" and "12. May" on two lines would become items 1 and 2 of a list, and "2*3*2" would become "232".
 */
function canReadAsMarkdown(editor: JournalBlockNoteEditor, text: string): boolean {
  const { block, prevBlock } = editor.getTextCursorPosition()
  const { type, content } = block
  if (type === 'table' || AMBIGUOUS_SYNTAX.test(text)) return false
  const blocks = editor.tryParseMarkdownToBlocks(text)
  const [first] = blocks
  // After other words, the first line can't become a list item or a heading, and its "1." or "#" would be lost.
  const isAfterText = Array.isArray(content) && content.length > 0
  const joinsCurrentLine = blocks.length === 1 || first?.type === 'numberedListItem'
  if (isAfterText && joinsCurrentLine && first?.type !== 'paragraph') return false
  // Directly below a numbered list, new items would continue its numbers.
  const isBelowList = type === 'paragraph' && prevBlock?.type === 'numberedListItem'
  if (isBelowList && first?.type === 'numberedListItem') return false
  return withoutSignsAtWordEdges(getVisibleText(blocks)) === withoutSignsAtWordEdges(text.replace(HIDDEN_SYNTAX, ''))
}

/**
 * Markdown syntax that most likely means something else: the date "1. 1. 2027", a list of pros and cons with "+" and
 * "-", or the face "*_*".
 */
const AMBIGUOUS_SYNTAX = /^\s*(\d+\.\s+\d+\.|\+)\s|\*_\*(?!\S)/m

/** Markdown syntax that the result doesn't show. */
const LINK_URL = /(?<=\])\(\w+:[^)\s]+\)/
const CHECKBOX = /(?<=^\s*[-*] )\[[ xX]\]/
const CODE_FENCE = /^\s*(```|~~~)(\S+(?=\s*$[\s\S]*^\s*\1))?\s*$/
const HIDDEN_SYNTAX = new RegExp([LINK_URL, CHECKBOX, CODE_FENCE].map(({ source }) => source).join('|'), 'gm')

/**
 * Returns the text as the editor shows it, with the numbers of lists. A list starts with 1, and continues its numbers
 * after other blocks between its items.
 */
function getVisibleText(blocks: EntryBlock[]): string {
  let text = ''
  let number = 0
  let previousType: string | undefined
  for (const { type, props, content, children = [] } of blocks) {
    if (type === 'numberedListItem') {
      number = previousType === type || props?.start === number + 1 ? number + 1 : 1
      text += `${number}. `
    }
    text += `${contentToText(content)}\n${getVisibleText(children)}`
    previousType = type
  }
  return text
}

/** Returns the text without the signs at the edges of words, which can be Markdown syntax, and with single spaces. */
const withoutSignsAtWordEdges = (text: string) =>
  text.replaceAll('|', ' ').replace(SIGNS_AT_WORD_EDGES, '').replace(/\s+/g, ' ').trim()

const SIGN = '[-*_~`#>+=:[\\]]'
/**
 * Characters beside which a sign belongs to the text, as in "2*3". Chinese, Japanese, Korean and Thai letters are
 * excluded: these languages have no spaces, so Markdown syntax is directly beside their letters.
 */
const INSIDE_WORD = String.raw`[\p{N}/\\^&@%$<]|(?![\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}\p{sc=Thai}])\p{L}`
const SIGNS_AT_WORD_EDGES = new RegExp(`(?<!${SIGN}|${INSIDE_WORD})${SIGN}+|${SIGN}+(?!${SIGN}|${INSIDE_WORD})`, 'gu')
