import { parseAttachmentUrl } from './attachments.ts'
import type { EntryAttachmentReference } from './entries.ts'
import { type EntryBlock, parseEntryBlocks, walkBlocks } from './entry-document.ts'

/** What the store refuses a text with, because of an image that does not belong to the entry. */
export const IMAGE_REFUSALS = {
  foreign: 'Images must be added through the encrypted upload flow',
  unavailable: 'This entry contains an unavailable image attachment',
  copied: 'Images cannot be copied between journal entries',
} as const

export function isImageRefusal(message: string): boolean {
  return Object.values<string>(IMAGE_REFUSALS).includes(message)
}

/** The images that an entry shows, in the order of the page, each once. Content that can't be read shows none. */
export function getEntryAttachmentReferences(content: unknown): EntryAttachmentReference[] {
  const names = new Map<string, string>()
  const blocks = typeof content === 'string' ? parseEntryBlocks(content) : content
  for (const { type, props } of walkBlocks(blocks)) {
    const id = type === 'image' ? parseAttachmentUrl(props?.url) : null
    if (id && !names.has(id)) names.set(id, typeof props?.name === 'string' ? props.name.trim() : '')
  }
  return [...names].map(([id, name]) => ({ id, name }))
}

/** The same as `parseEntryBlocks`, for whoever can't go on without them. */
export function parseEntryContent(content: string | null): EntryBlock[] {
  const blocks = parseEntryBlocks(content)
  if (!blocks) throw new Error('The entry content is not an editor document')
  return blocks.filter(isBlock)
}

/** The ids of all images that the blocks show. A placeholder has none yet, and a strange address names none. */
export function collectAttachmentIds(blocks: EntryBlock[]): Set<string> {
  return new Set(getEntryAttachmentReferences(blocks).map(({ id }) => id))
}

/** The addresses of all image blocks, whatever they lead to. */
export function collectImageAddresses(blocks: EntryBlock[]): Set<unknown> {
  const images = [...walkBlocks(blocks)].filter(({ type, props }) => type === 'image' && props?.url)
  return new Set(images.map(({ props }) => props?.url))
}

/**
 * A copy of the text without its images. What is indented under one stays: people write there, too. So does an empty line,
 * since a list after an image is another one.
 */
export function stripImageBlocks(blocks: unknown[]): EntryBlock[] {
  return blocks.filter(isBlock).map((block) => {
    const children = Array.isArray(block.children) ? stripImageBlocks(block.children) : undefined
    if (block.type === 'image') return { type: 'paragraph', children: children ?? [] }
    return children ? { ...block, children } : block
  })
}

const isBlock = (value: unknown): value is EntryBlock => typeof value === 'object' && value !== null
