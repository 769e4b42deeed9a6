/** Converts messages between the Markdown that is stored and sent, and the blocks of the editor. */

import { inlineContentToNodes } from '@blocknote/core'
import type { Node } from '@tiptap/pm/model'
import { contentToText, type EntryBlock } from '#shared/entry-document.ts'
import { blocksToMarkdown } from '#shared/markdown/blocks-to-markdown.ts'
import { type InlineItem, markdownToBlocks } from '#shared/markdown/markdown-to-blocks.ts'
import { parseReflectionContextHref } from '#shared/reflection-context-links.ts'
import type { ComposerBlockNoteEditor, composerEditorSchema } from './composer-schema.ts'
import { REFLECTION_MENTION } from './reflection-mention.tsx'

type MessageBlocks = (typeof composerEditorSchema.PartialBlock)[]

export function readComposerMarkdown(editor: ComposerBlockNoteEditor): string {
  const text = blocksToMarkdown(mapInlineContent(editor.document as EntryBlock[], mentionToLink))
  return text.trim() === '' ? '' : text
}

/** Replaces the whole message. Undo doesn't restore the previous one, which may already have been sent. */
export function setComposerMarkdown(editor: ComposerBlockNoteEditor, text: string): void {
  editor.transact((transaction) => {
    transaction.setMeta('addToHistory', false)
    editor.replaceBlocks(editor.document, toMessageBlocks(text))
  })
}

/**
 * Inserts text at the start of the message without moving the cursor. Only the first paragraph of the text is inserted.
 */
export function prependMarkdown(editor: ComposerBlockNoteEditor, text: string): void {
  const firstBlock = toMessageBlocks(text)[0]
  const content = firstBlock?.content
  if (!Array.isArray(content)) return
  editor.transact((transaction) => {
    transaction.setMeta('addToHistory', false)
    transaction.insert(findTextStart(transaction.doc), inlineContentToNodes(content, editor.pmSchema))
  })
}

/** Returns the position of the first character in the first block that can contain text. */
function findTextStart(document: Node): number {
  let start = 0
  document.descendants((node, position) => {
    const isFirstTextBlock = start === 0 && node.isTextblock
    if (isFirstTextBlock) start = position + 1
    return start === 0 // continues the search
  })
  return start
}

function toMessageBlocks(text: string): MessageBlocks {
  if (!text.trim()) return [{ type: 'paragraph' }]
  try {
    // Messages don't support quotes, dividers, tables, code blocks or check boxes. Their Markdown is kept as plain
    // text.
    const blocks = markdownToBlocks(text, ['blockquote', 'thematicBreak', 'table', 'code', 'listItem'])
    restoreTrailingSpaces(blocks, text)
    return mapInlineContent(blocks, linkToMention) as MessageBlocks
  } catch {
    return [{ type: 'paragraph', content: text }]
  }
}

/**
 * Adds the spaces at the end of the text, which Markdown ignores. Without them, the next typed word would run into the
 * last one.
 */
function restoreTrailingSpaces(blocks: EntryBlock[], text: string): void {
  const lastBlock = blocks.at(-1)
  if (lastBlock?.children?.length) {
    restoreTrailingSpaces(lastBlock.children, text)
  } else if (Array.isArray(lastBlock?.content)) {
    const trailingSpaces = / *$/.exec(text)?.[0]
    lastBlock.content.push({ type: 'text', text: trailingSpaces, styles: {} })
  }
}

function mapInlineContent(blocks: EntryBlock[], convert: (item: InlineItem) => unknown): EntryBlock[] {
  return blocks.map(({ content, children, ...block }) => ({
    ...block,
    content: Array.isArray(content) ? content.map(convert) : content,
    children: mapInlineContent(children ?? [], convert),
  }))
}

function mentionToLink(item: InlineItem & { props?: { href: string; title: string } }) {
  if (item.type !== REFLECTION_MENTION) return item
  return { type: 'link', href: item.props?.href, content: item.props?.title }
}

function linkToMention(item: InlineItem) {
  const { href = '', content } = item
  const isJournalLink = parseReflectionContextHref(href) !== null
  return isJournalLink ? { type: REFLECTION_MENTION, props: { href, title: contentToText(content) } } : item
}
