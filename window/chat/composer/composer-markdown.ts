/** Messages are Markdown outside the composer and blocks inside it. */
import { inlineContentToNodes } from '@blocknote/core'
import type { ComposerKitEditor, composerEditorSchema } from './composer-schema.ts'

type Blocks = (typeof composerEditorSchema.PartialBlock)[]

/** Empty for a message of blanks. */
export function readComposerMarkdown(editor: ComposerKitEditor): string {
  const text = editor.blocksToMarkdownLossy(editor.document)
  return text.trim() && text
}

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
  const blank = text.endsWith(' ') ? [' '] : []
  editor.transact((change) => {
    change.setMeta('addToHistory', false)
    let start = 0
    change.doc.descendants((node, position) => {
      if (start === 0 && node.isTextblock) start = position + 1
      return start === 0
    })
    change.insert(start, inlineContentToNodes([...content, ...blank], editor.pmSchema))
  })
}

function toBlocks(editor: ComposerKitEditor, text: string): Blocks {
  if (!text.trim()) return [{ type: 'paragraph' }]
  try {
    const blocks = editor.tryParseMarkdownToBlocks(hideAngleBrackets(text))
    return JSON.parse(JSON.stringify(blocks).replaceAll(HIDDEN, '<'))
  } catch {
    return [{ type: 'paragraph', content: text }]
  }
}

/** Stands for "<" while the editor kit reads: it takes what follows for HTML, and drops it. */
const HIDDEN = '\ue03c'

/** What we escape in the titles of sources comes back too, also the two signs that the editor kit leaves escaped. */
function hideAngleBrackets(text: string): string {
  return text.replace(/\\(.)|</gs, (found, escaped) => {
    if (escaped === '&') return '&'
    return escaped && escaped !== '<' ? found : HIDDEN
  })
}
