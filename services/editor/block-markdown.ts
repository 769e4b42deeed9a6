/** The text of a day, kept as the editor's blocks, as Markdown without its images. */

import { type EntryBlock, readBlocks, textOf } from '#shared/entry-document.ts'
import { stripImageBlocks } from '#shared/entry-images.ts'
import { toMarkdown, withServerEditorDom } from './headless-editor.ts'

/** Null for what is no list of blocks. Blocks that the editor does not take give their plain text. */
export async function blockJsonToMarkdown(text: string): Promise<string | null> {
  const parsed = readBlocks(text)
  if (!parsed) return null
  const blocks = stripImageBlocks(parsed)
  return withServerEditorDom((editor) => {
    // Only around the conversion: an editor that could not be loaded must not turn a whole journal into plain text.
    try {
      return toMarkdown(editor, blocks).trim()
    } catch {
      return extractTextFromBlocks(blocks).trim()
    }
  })
}

/** Whether a text that could not be read was meant to be blocks. */
export function looksLikeBlockJson(text: string): boolean {
  return /^\s*\[/.test(text) && /"(type|content|children)"\s*:/.test(text)
}

function extractTextFromBlocks(blocks: EntryBlock[]): string {
  const texts = blocks.map(({ content, children }) => {
    return `${textOf(content)}${children?.length ? extractTextFromBlocks(children) : ''}\n`
  })
  return texts.join('').replace(/\n{2,}/g, '\n\n')
}
