import { parseAttachmentUrl } from './attachments.ts'
import type { EntryAttachmentReference } from './entries.ts'
import { type EntryBlock, parseEntryBlocks, walkBlocks } from './entry-document.ts'

/** The errors for an entry with an image that doesn't belong to it. Such an entry isn't saved. */
export const IMAGE_REFUSALS = {
  foreign: 'Images must be added through the encrypted upload flow',
  unavailable: 'This entry contains an unavailable image attachment',
  copied: 'Images cannot be copied between journal entries',
} as const

export function isImageRefusal(message: string): boolean {
  return Object.values<string>(IMAGE_REFUSALS).includes(message)
}

/**
 * Returns each image of an entry once, in the order in which the entry shows them. Returns an empty list if the content
 * can't be read.
 */
export function getEntryAttachmentReferences(content: unknown): EntryAttachmentReference[] {
  const namesById = new Map<string, string>()
  const blocks = typeof content === 'string' ? parseEntryBlocks(content) : content
  for (const { type, props } of walkBlocks(blocks)) {
    const id = type === 'image' ? parseAttachmentUrl(props?.url) : null
    if (!id || namesById.has(id)) continue
    namesById.set(id, typeof props?.name === 'string' ? props.name.trim() : '')
  }
  return [...namesById].map(([id, name]) => ({ id, name }))
}

/** Returns the blocks of a stored entry. Throws if the text isn't a list of blocks. */
export function parseEntryContent(content: string | null): EntryBlock[] {
  const blocks = parseEntryBlocks(content)
  if (!blocks) throw new Error('The entry content is not an editor document')
  return blocks.filter(isBlock)
}

/**
 * Returns the ids of all uploaded images in the blocks. Leaves out images without a URL, or with a URL from outside the
 * journal.
 */
export function collectAttachmentIds(blocks: EntryBlock[]): Set<string> {
  return new Set(getEntryAttachmentReferences(blocks).map(({ id }) => id))
}

/** Returns the URLs of all image blocks, including those of images that aren't stored in the journal. */
export function collectImageAddresses(blocks: EntryBlock[]): Set<unknown> {
  const urls = new Set<unknown>()
  for (const { type, props } of walkBlocks(blocks)) {
    if (type === 'image' && props?.url) urls.add(props.url)
  }
  return urls
}

/**
 * Returns the blocks without images. An empty paragraph replaces each image, because without it the lists before and
 * after the image would become one. Blocks that are nested in an image are kept, since people write there, too.
 */
export function stripImageBlocks(blocks: unknown[]): EntryBlock[] {
  return blocks.filter(isBlock).map((block) => {
    const children = Array.isArray(block.children) ? stripImageBlocks(block.children) : undefined
    if (block.type === 'image') return { type: 'paragraph', children: children ?? [] }
    return children ? { ...block, children } : block
  })
}

const isBlock = (value: unknown): value is EntryBlock => typeof value === 'object' && value !== null
