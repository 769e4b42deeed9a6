/** The text of a day, kept as the editor's blocks, as Markdown without its images. */

import { type EntryBlock, textOf } from '#shared/entry-document.ts'
import { stripImageBlocks } from '#shared/entry-images.ts'
import { withServerEditorDom } from './headless-editor.ts'

/** Null for what is no list of blocks. Blocks that the editor does not take give their plain text. */
export async function blockJsonToMarkdown(text: string): Promise<string | null> {
  const parsed = parseJson(text)
  if (!Array.isArray(parsed)) return null
  const blocks = stripImageBlocks(parsed)
  try {
    const markdown = await withServerEditorDom((editor) =>
      editor.blocksToMarkdownLossy(blocks as Parameters<typeof editor.blocksToMarkdownLossy>[0]),
    )
    return markdown.trim()
  } catch {
    return extractTextFromBlocks(blocks).trim()
  }
}

/** Whether a text that could not be read was meant to be blocks. */
export function looksLikeBlockJson(text: string): boolean {
  return /^\s*\[/.test(text) && /"(type|content|children)"\s*:/.test(text)
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

function extractTextFromBlocks(blocks: EntryBlock[]): string {
  const texts = blocks.map(({ content, children }) => {
    return `${textOf(content)}${children?.length ? extractTextFromBlocks(children) : ''}\n`
  })
  return texts.join('').replace(/\n{2,}/g, '\n\n')
}
