/** What older reflections on an entry have stored, read from outside and therefore checked field by field. */

import type { EntryReflectionAnchorContext } from './chats.ts'
import type { DayKey } from './day-key.ts'

/** The part of an entry that a reflection was begun on, from any of its three stored forms; null for anything else. */
export function normalizeEntryReflectionAnchorContext(stored: unknown): EntryReflectionAnchorContext | null {
  if (typeof stored !== 'object' || stored === null) return null
  const { version, ...fields } = stored as Record<string, unknown>
  if (version === 1) return readFirstForm(fields)
  if (version !== 2 && version !== 3) return null

  const { startBlockId, endBlockId, focusBlockIds, documentBlockIds, excerpt, focusedMarkdown, entryRevision } = fields
  const blockFingerprints = version === 2 ? [] : fields.blockFingerprints
  if (!isText(startBlockId) || !isText(endBlockId) || !isTexts(focusBlockIds) || !isTexts(documentBlockIds)) return null
  if (!isText(excerpt) || !isText(focusedMarkdown) || !isText(entryRevision)) return null
  if (!isFingerprints(blockFingerprints)) return null
  return {
    version,
    startBlockId,
    endBlockId,
    focusBlockIds,
    documentBlockIds,
    blockFingerprints: blockFingerprints.map(fingerprint),
    excerpt,
    focusedMarkdown,
    entryRevision,
  }
}

function readFirstForm(fields: Record<string, unknown>): EntryReflectionAnchorContext | null {
  const { anchorBlockId, excerpt, entryRevision, focusBlockIds, blockFingerprints } = fields
  if (!isText(anchorBlockId) || !isText(excerpt) || !isText(entryRevision)) return null
  if (!isTexts(focusBlockIds) || !isFingerprints(blockFingerprints)) return null
  return {
    version: 1,
    startBlockId: focusBlockIds[0] ?? anchorBlockId,
    endBlockId: focusBlockIds.at(-1) ?? anchorBlockId,
    focusBlockIds,
    documentBlockIds: blockFingerprints.map(({ id }) => id),
    blockFingerprints: blockFingerprints.map(fingerprint),
    excerpt,
    focusedMarkdown: excerpt,
    entryRevision,
  }
}

type Fingerprint = EntryReflectionAnchorContext['blockFingerprints'][number]

const fingerprint = ({ id, fingerprint }: Fingerprint): Fingerprint => ({ id, fingerprint })

const isText = (value: unknown): value is string => typeof value === 'string'
const isTexts = (value: unknown): value is string[] => Array.isArray(value) && value.every(isText)
const isFingerprints = (value: unknown): value is Fingerprint[] =>
  Array.isArray(value) && value.every((item) => isText(item?.id) && isText(item?.fingerprint))

export interface EntryReflectionTrigger {
  /** Null when the first line does not end with it. */
  entryDate: DayKey | null
  focusedMarkdown: string
  fullMarkdown: string
}

/** Older reflections on an entry began with a message that carries the entry. Null when this is no such message. */
export function parseEntryReflectionTriggerContent(content: string): EntryReflectionTrigger | null {
  const focusedMarkdown = readElement(content, 'focused_writing')
  const fullMarkdown = readElement(content, 'full_entry_background')
  if (focusedMarkdown === null || fullMarkdown === null) return null
  const firstLine = content.split(/\r?\n/, 1)[0] ?? ''
  const entryDate = /entry for (\d{4}-\d{2}-\d{2})\.?$/.exec(firstLine)?.[1] ?? null
  return { entryDate, focusedMarkdown, fullMarkdown }
}

/** Such a message with other words in the place that was asked about. They go in as they are, "$&" and tags included. */
export function replaceFocusedWriting(content: string, focusedMarkdown: string): string {
  const json = JSON.stringify(focusedMarkdown).replaceAll('<', '\\u003c').replaceAll('>', '\\u003e')
  const element = `<focused_writing>\n${json}\n</focused_writing>`
  return content.replace(/<focused_writing>[\s\S]*?<\/focused_writing>/, () => element)
}

/** The element holds one JSON string. */
function readElement(content: string, name: string): string | null {
  const [, afterOpening] = splitAt(content, `<${name}>`) ?? []
  const [body] = splitAt(afterOpening ?? '', `</${name}>`) ?? []
  if (body === undefined) return null
  try {
    const text: unknown = JSON.parse(body)
    return isText(text) ? text : null
  } catch {
    return null
  }
}

function splitAt(text: string, mark: string): [string, string] | null {
  const at = text.indexOf(mark)
  return at < 0 ? null : [text.slice(0, at), text.slice(at + mark.length)]
}
