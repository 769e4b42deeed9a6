/**
 * Parses the data that earlier versions of the program have stored with reflections on an entry. Another device may
 * have written it, so each field is checked.
 */

import type { EntryReflectionAnchorContext } from './chats.ts'
import type { DayKey } from './day-key.ts'

/**
 * Returns the part of an entry that a reflection is about. Understands all three stored formats. Returns null if the
 * stored value is invalid.
 */
export function normalizeEntryReflectionAnchorContext(stored: unknown): EntryReflectionAnchorContext | null {
  if (typeof stored !== 'object' || stored === null) return null
  const { version, ...fields } = stored as Record<string, unknown>
  if (version === 1) return parseVersion1(fields)
  if (version !== 2 && version !== 3) return null

  const { startBlockId, endBlockId, focusBlockIds, documentBlockIds, excerpt, focusedMarkdown, entryRevision } = fields
  const blockFingerprints = version === 2 ? [] : fields.blockFingerprints
  if (!isText(startBlockId) || !isText(endBlockId) || !isTextList(focusBlockIds) || !isTextList(documentBlockIds))
    return null
  if (!isText(excerpt) || !isText(focusedMarkdown) || !isText(entryRevision)) return null
  if (!isFingerprintList(blockFingerprints)) return null
  return {
    version,
    startBlockId,
    endBlockId,
    focusBlockIds,
    documentBlockIds,
    blockFingerprints: blockFingerprints.map(toFingerprint),
    excerpt,
    focusedMarkdown,
    entryRevision,
  }
}

function parseVersion1(fields: Record<string, unknown>): EntryReflectionAnchorContext | null {
  const { anchorBlockId, excerpt, entryRevision, focusBlockIds, blockFingerprints } = fields
  if (!isText(anchorBlockId) || !isText(excerpt) || !isText(entryRevision)) return null
  if (!isTextList(focusBlockIds) || !isFingerprintList(blockFingerprints)) return null
  return {
    version: 1,
    startBlockId: focusBlockIds[0] ?? anchorBlockId,
    endBlockId: focusBlockIds.at(-1) ?? anchorBlockId,
    focusBlockIds,
    documentBlockIds: blockFingerprints.map(({ id }) => id),
    blockFingerprints: blockFingerprints.map(toFingerprint),
    excerpt,
    focusedMarkdown: excerpt,
    entryRevision,
  }
}

type Fingerprint = EntryReflectionAnchorContext['blockFingerprints'][number]

const toFingerprint = ({ id, fingerprint }: Fingerprint): Fingerprint => ({ id, fingerprint })

const isText = (value: unknown): value is string => typeof value === 'string'
const isTextList = (value: unknown): value is string[] => Array.isArray(value) && value.every(isText)
const isFingerprintList = (value: unknown): value is Fingerprint[] =>
  Array.isArray(value) && value.every((item) => isText(item?.id) && isText(item?.fingerprint))

export interface EntryReflectionTrigger {
  /** Null if the first line of the message doesn't end with a date. */
  entryDate: DayKey | null
  focusedMarkdown: string
  fullMarkdown: string
}

/**
 * Parses the first message of a reflection on an entry, as earlier versions of the program wrote it: with the text of
 * the entry. Returns null for other messages.
 */
export function parseEntryReflectionTriggerContent(content: string): EntryReflectionTrigger | null {
  const focusedMarkdown = readElement(content, 'focused_writing')
  const fullMarkdown = readElement(content, 'full_entry_background')
  if (focusedMarkdown === null || fullMarkdown === null) return null
  const firstLine = content.split(/\r?\n/, 1)[0] ?? ''
  const entryDate = /entry for (\d{4}-\d{2}-\d{2})\.?$/.exec(firstLine)?.[1] ?? null
  return { entryDate, focusedMarkdown, fullMarkdown }
}

/**
 * The first message of an older reflection contains the part of the entry that the user asked about. This function
 * replaces that part with a new text, and escapes the tags in the new text. `replace` gets the new text from a
 * function, because "$&" would have a special meaning in a string.
 */
export function replaceFocusedWriting(content: string, focusedMarkdown: string): string {
  const json = JSON.stringify(focusedMarkdown).replaceAll('<', '\\u003c').replaceAll('>', '\\u003e')
  const element = `<focused_writing>\n${json}\n</focused_writing>`
  return content.replace(/<focused_writing>[\s\S]*?<\/focused_writing>/, () => element)
}

/**
 * Returns the text between the opening and the closing tag with this name. It is written there as a JSON string.
 * Returns null if a tag is missing or the JSON is invalid.
 */
function readElement(content: string, name: string): string | null {
  const [, afterOpeningTag] = splitAtFirst(content, `<${name}>`) ?? []
  const [json] = splitAtFirst(afterOpeningTag ?? '', `</${name}>`) ?? []
  if (json === undefined) return null
  try {
    const text: unknown = JSON.parse(json)
    return isText(text) ? text : null
  } catch {
    return null
  }
}

function splitAtFirst(text: string, separator: string): [string, string] | null {
  const at = text.indexOf(separator)
  return at < 0 ? null : [text.slice(0, at), text.slice(at + separator.length)]
}
