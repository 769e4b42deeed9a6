/** Messages are Markdown outside the composer and blocks inside it. */

import { inlineContentToNodes } from '@blocknote/core'
import { contentToText, type EntryBlock } from '#shared/entry-document.ts'
import { type InlineItem, markdownToBlocks } from '#shared/markdown/markdown-to-blocks.ts'
import { writeMarkdown } from '#shared/markdown/write-markdown.ts'
import { parseReflectionContextHref } from '#shared/reflection-context-links.ts'
import type { ComposerKitEditor, composerEditorSchema } from './composer-schema.ts'
import { REFLECTION_MENTION } from './reflection-mention.tsx'

type Blocks = (typeof composerEditorSchema.PartialBlock)[]

/** Empty for a message of blanks. */
export function readComposerMarkdown(editor: ComposerKitEditor): string {
  const text = writeMarkdown(mapInline(editor.document as EntryBlock[], sourceToLink))
  return text.trim() && text
}

/** Shows another text. It can't be undone: what was there belongs to another moment. */
export function setComposerMarkdown(editor: ComposerKitEditor, text: string): void {
  editor.transact((change) => {
    change.setMeta('addToHistory', false)
    editor.replaceBlocks(editor.document, toBlocks(text))
  })
}

/** Puts words in front of the message, whose cursor stays where it is. */
export function putInFront(editor: ComposerKitEditor, text: string): void {
  const [{ content } = {}] = toBlocks(text)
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

function toBlocks(text: string): Blocks {
  if (!text.trim()) return [{ type: 'paragraph' }]
  try {
    // Of these a message holds the words with their signs.
    const blocks = markdownToBlocks(text, ['blockquote', 'thematicBreak', 'table', 'code', 'listItem'])
    addBlanksAtEnd(blocks, text)
    return mapInline(blocks, linkToSource) as Blocks
  } catch {
    return [{ type: 'paragraph', content: text }]
  }
}

/** Markdown has none, and the next word would stick to the last one. */
function addBlanksAtEnd(blocks: EntryBlock[], text: string): void {
  const last = blocks.at(-1)
  if (last?.children?.length) addBlanksAtEnd(last.children, text)
  else if (Array.isArray(last?.content)) {
    last.content.push({ type: 'text', text: / *$/.exec(text)?.[0], styles: {} })
  }
}

function mapInline(blocks: EntryBlock[], change: (item: InlineItem) => unknown): EntryBlock[] {
  return blocks.map(({ content, children, ...block }) => ({
    ...block,
    content: Array.isArray(content) ? content.map(change) : content,
    children: mapInline(children ?? [], change),
  }))
}

function sourceToLink(item: InlineItem & { props?: { href: string; title: string } }) {
  return item.type === REFLECTION_MENTION ? { type: 'link', href: item.props?.href, content: item.props?.title } : item
}

function linkToSource(item: InlineItem) {
  const { href = '', content } = item
  return parseReflectionContextHref(href)
    ? { type: REFLECTION_MENTION, props: { href, title: contentToText(content) } }
    : item
}
