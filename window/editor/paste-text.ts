import { Selection } from '@tiptap/pm/state'
import { type EntryBlock, textOf } from '#shared/entry-document.ts'
import { readyForEditor } from './corrections/copied-page.ts'
import type { JournalKitEditor } from './schema.ts'

/** Pastes words from elsewhere as they were. Answers false when there are none, or when the copy comes from an entry. */
export function pasteText(editor: JournalKitEditor, data: DataTransfer | null): boolean {
  const page = data?.getData('text/html')
  const text = data?.getData('text/plain').replace(/\r\n?/g, '\n')
  if (!data || (!page && !text) || data.types.includes('blocknote/html')) return false
  keepBlanksAtEdges(editor, text ?? '', () => {
    // A program for writing code copies its colours along.
    if (page && !data.types.includes('vscode-editor-data')) editor.pasteHTML(readyForEditor(page))
    else if (text) pastePlainText(editor, text)
  })
  return true
}

function pastePlainText(editor: JournalKitEditor, text: string): void {
  // No entry may hold an image from the web. What the text calls it stays, as a link.
  const markdown = text.replace(
    /!\[([^\]\n]*)\]\(([^)\s]+)[^)\n]*\)/g,
    (_image, name: string, address: string) => `[${name || address}](${address})`,
  )
  if (canReadAsMarkdown(editor, markdown)) editor.pasteMarkdown(markdown)
  else editor.pasteText(text)
}

/** Pages and Markdown lose the blanks at their edges, without which two words would become one. */
export function keepBlanksAtEdges<Result>(
  editor: Pick<JournalKitEditor, 'prosemirrorState' | 'transact'>,
  text: string,
  paste: () => Result,
): Result {
  const { from } = editor.prosemirrorState.selection
  const startedAt = Date.now()
  const result = paste()
  editor.transact((step) => {
    step.setTime(startedAt) // one undo takes back both, however long a large page took
    const addBlank = (place: number) => {
      const { nodeBefore, nodeAfter } = step.doc.resolve(place)
      if (/\S$/.test(nodeBefore?.text ?? '') && !/^\s/.test(nodeAfter?.text ?? '')) step.insertText(' ', place)
    }
    // An address that is pasted over words makes them a link. Still selected, they would be replaced by what is typed next.
    step.setSelection(Selection.near(step.selection.$to, -1))
    const { to, $to } = step.selection
    const copied = $to.nodeAfter ? text : text.replace(/[\r\n]+$/, '') // the line ends there anyway
    if (/\s$/.test(copied)) addBlank(to)
    if (/^\s/.test(copied) && step.doc.resolve(from).nodeAfter) addBlank(from)
  })
  return result
}

/**
 * Text is read as Markdown only where every word and number comes out as it went in. Much that is none has the same signs:
 * "3. May" and "12. May" below each other would become the 1st and the 2nd, and "2*3*2" would become "232".
 */
function canReadAsMarkdown(editor: JournalKitEditor, text: string): boolean {
  const { block, prevBlock } = editor.getTextCursorPosition()
  const { type, content } = block
  if (type === 'table' || OTHER_SIGNS.test(text)) return false
  const blocks = editor.tryParseMarkdownToBlocks(text)
  const [first] = blocks
  // Behind other words the first line is no item and no heading, and its sign would be gone.
  const isBehindWords = Array.isArray(content) && content.length > 0
  const isOneLine = blocks.length === 1 || first?.type === 'numberedListItem'
  if (isBehindWords && isOneLine && first?.type !== 'paragraph') return false
  // Right below a list, which would count on.
  const isBelowList = type === 'paragraph' && prevBlock?.type === 'numberedListItem'
  if (isBelowList && first?.type === 'numberedListItem') return false
  return wordsOf(textShown(blocks)) === wordsOf(text.replace(MARKUP, ''))
}

/** Also Markdown, but rather a date, a list for and against something, and a face. */
const OTHER_SIGNS = /^\s*(\d+\.\s+\d+\.|\+)\s|\*_\*(?!\S)/m

/** What is never shown: the address of a link, the box in a list, and the lines around a piece of code. */
const MARKUP = /(?<=\])\(\w+:[^)\s]+\)|(?<=^\s*[-*] )\[[ xX]\]|^\s*(```|~~~)(\S+(?=\s*$[\s\S]*^\s*\1))?\s*$/gm

/** With the numbers of a list, which begins with the first, and goes on behind words between its items. */
function textShown(blocks: EntryBlock[]): string {
  let text = ''
  let number = 0
  let last: string | undefined
  for (const { type, props, content, children = [] } of blocks) {
    if (type === 'numberedListItem') {
      number = last === type || props?.start === number + 1 ? number + 1 : 1
      text += `${number}. `
    }
    text += `${textOf(content)}\n${textShown(children)}`
    last = type
  }
  return text
}

/** The text without signs that stand at the edge of a word, where Markdown has its own. */
const wordsOf = (text: string) => text.replaceAll('|', ' ').replace(SIGNS_AT_WORDS, '').replace(/\s+/g, ' ').trim()

const SIGN = '[-*_~`#>+=:[\\]]'
/** Chinese, Japanese, Korean and Thai words stand right beside the signs of Markdown. */
const INSIDE_WORD = String.raw`[\p{N}/\\^&@%$<]|(?![\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}\p{sc=Thai}])\p{L}`
const SIGNS_AT_WORDS = new RegExp(`(?<!${SIGN}|${INSIDE_WORD})${SIGN}+|${SIGN}+(?!${SIGN}|${INSIDE_WORD})`, 'gu')
