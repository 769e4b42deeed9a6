import { parseAttachmentUrl } from './attachments.ts'
import type { EntryAttachmentReference } from './entries.ts'
import { walkBlocks } from './entry-document.ts'

/** The images that an entry shows, in the order of the page, each once. Content that can't be read shows none. */
export function getEntryAttachmentReferences(content: unknown): EntryAttachmentReference[] {
  const names = new Map<string, string>()
  for (const { type, props } of walkBlocks(readBlocks(content))) {
    const id = type === 'image' ? parseAttachmentUrl(props?.url) : null
    if (id && !names.has(id)) names.set(id, typeof props?.name === 'string' ? props.name.trim() : '')
  }
  return [...names].map(([id, name]) => ({ id, name }))
}

function readBlocks(content: unknown): unknown {
  if (typeof content !== 'string') return content
  try {
    return JSON.parse(content)
  } catch {
    return []
  }
}
