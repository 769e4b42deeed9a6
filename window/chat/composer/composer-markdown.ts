/** Messages are Markdown outside the composer and blocks inside it. */

import { inlineContentToNodes } from '@blocknote/core'
import type { ComposerKitEditor, composerEditorSchema } from './composer-schema.ts'

type Blocks = (typeof composerEditorSchema.PartialBlock)[]

/** Empty for a message of blanks. */
export function readComposerMarkdown(editor: ComposerKitEditor): string {
  const text = editor.blocksToMarkdownLossy(editor.document).replace(BLOCK_SIGN_BEHIND_BREAK, '\\$&')
  return text.trim() && text.replace(/(?=\n?$)/, blanksAtEnd(editor))
}

/** The editor kit leaves them out, and the next word, typed when the message is shown again, would stick to the last one. */
function blanksAtEnd(editor: ComposerKitEditor): string {
  let last = editor.prosemirrorState.doc
  while (last.lastChild) last = last.lastChild
  return (last.marks.length === 0 && / +$/.exec(last.text ?? '')?.[0]) || ''
}

/** There these would begin a list, a heading or a quote, and leave the line break's own backslash behind in the text. */
const BLOCK_SIGN_BEHIND_BREAK = /(?<=\\\n(?:\d+(?=[.)]))?)(?:[-+*>.)]|#+|[-=]+)(?=\s|$)/g

/** Shows another text. It can't be undone: what was there belongs to another moment. */
export function setComposerMarkdown(editor: ComposerKitEditor, text: string): void {
  editor.transact((change) => {
    change.setMeta('addToHistory', false)
    editor.replaceBlocks(editor.document, toBlocks(editor, text))
  })
}

/** Puts words in front of the message, whose cursor stays where it is. */
export function putInFront(editor: ComposerKitEditor, text: string): void {
  const [{ content } = {}] = toBlocks(editor, text)
  if (!Array.isArray(content)) return
  editor.transact((change) => {
    change.setMeta('addToHistory', false)
    let start = 0
    change.doc.descendants((node, position) => {
      if (start === 0 && node.isTextblock) start = position + 1
      return start === 0
    })
    change.insert(start, inlineContentToNodes(content, editor.pmSchema))
  })
}

function toBlocks(editor: ComposerKitEditor, text: string): Blocks {
  if (!text.trim()) return [{ type: 'paragraph' }]
  try {
    const blocks = editor.tryParseMarkdownToBlocks(text.replace(LITERAL, hide))
    return JSON.parse(JSON.stringify(blocks), (key, value) => {
      if (typeof value !== 'string') return value
      // The address of a link comes with the backslashes that it needed.
      return key === 'href' ? show(value).replace(/\\([\\()])/g, '$1') : show(value)
    })
  } catch {
    return [{ type: 'paragraph', content: text }]
  }
}

/**
 * The editor kit drops the blanks at the end, and what a message can't hold: words in angle brackets, which it takes for HTML,
 * images, lines and tables, with their signs. So it gets other characters in the place of these signs, and the words stay as
 * they were typed.
 */
const LITERAL = new RegExp(
  [
    String.raw`\\[<&]`, // which it leaves escaped
    String.raw`\\.`,
    '[<|]',
    String.raw`!(?=\[)`,
    '(?<=^ {0,3})>',
    String.raw`(?<=^ {0,3})[-=](?=[-=]*\s*$)`,
    String.raw`(?<=^ {0,3})[-*_](?=([ \t]*[-*_]){2,}\s*$)`,
    String.raw`(?<=^\s*[-*+] )\[(?=[ xX]\])`,
    String.raw` (?=\s*(?![^]))`,
  ].join('|'),
  'gm',
)

/** Where private characters stand for the plain ones. */
const PRIVATE = 0xe000

function hide(sign: string): string {
  if (sign.length > 1 && !/[<&]/.test(sign)) return sign
  return String.fromCharCode(PRIVATE + sign.charCodeAt(sign.length - 1))
}

function show(text: string): string {
  return text
    .replace(/[\ue020-\ue07e]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) - PRIVATE))
    .replace(/\n /g, '\n') // a blank that the editor kit puts behind each line break
}
