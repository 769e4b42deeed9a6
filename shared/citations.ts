/** The sources of an AI reply or a chapter. They are stored as JSON with its text. */

import { cutText } from './cut-text.ts'
import type { DayKey } from './day-key.ts'

/** Which text of a source the AI has read. */
const EVIDENCE_ORIGINS = ['entry_content', 'moment_description', 'moment_summary', 'thread_summary'] as const
export type EvidenceOrigin = (typeof EVIDENCE_ORIGINS)[number]

/** A place in the text of a reply or chapter that cites a source. */
export interface ReflectionCitationReference {
  /** The words that are linked to the source. */
  anchor: string
  /** "exact_quote" if the source contains the same words. */
  kind: 'exact_quote' | 'reference'
  excerpt?: string
  origin?: EvidenceOrigin
}

/** A source of a reply or a chapter. The text refers to it by its key. */
export interface ReflectionCitation {
  /** "S1", "S2" and so on. Each text has its own numbering. */
  key: string
  type: 'entry' | 'moment' | 'thread'
  id: string
  label: string
  entryDate?: DayKey
  entryId?: string
  date?: DayKey
  title?: string
  sourceUpdatedAt?: string
  references: ReflectionCitationReference[]
}

export const MAX_CITATION_ANCHOR_LENGTH = 400
export const MAX_CITATION_EXCERPT_LENGTH = 600
export const MAX_REFERENCES_PER_CITATION = 8
const MAX_CITATIONS = 512

const SOURCE_TYPES = ['entry', 'moment', 'thread'] as const
const REFERENCE_KINDS = ['exact_quote', 'reference'] as const

export function isCitationMarkerKey(text: string): boolean {
  return /^S\d+$/.test(text)
}

/** Returns the valid citations of a stored list. Invalid or missing JSON results in an empty list. */
export function parseStoredReflectionCitations(stored: string | null | undefined): ReflectionCitation[] {
  if (!stored) return []
  try {
    return sanitizeReflectionCitations(JSON.parse(stored))
  } catch {
    return []
  }
}

export function serializeReflectionCitations(citations: ReflectionCitation[]): string | null {
  const validCitations = sanitizeReflectionCitations(citations)
  return validCitations.length > 0 ? JSON.stringify(validCitations) : null
}

/**
 * Returns the valid citations of a list, without unknown fields. If several have the same key, only the first is kept.
 */
export function sanitizeReflectionCitations(input: unknown): ReflectionCitation[] {
  const citations = new Map<string, ReflectionCitation>()
  for (const item of findObjects(input, MAX_CITATIONS)) {
    const citation = parseCitation(item)
    if (citation && !citations.has(citation.key)) citations.set(citation.key, citation)
  }
  return [...citations.values()]
}

function parseCitation(item: Record<string, unknown>): ReflectionCitation | null {
  const key = parseText(item.key, 16)
  const type = SOURCE_TYPES.find((type) => type === item.type)
  const id = parseText(item.id, 128)
  const label = parseText(item.label, 160)
  if (!key || !isCitationMarkerKey(key) || !type || !id || !label) return null
  const optionalFields = omitUndefined({
    entryDate: parseDay(item.entryDate),
    entryId: parseText(item.entryId, 128),
    date: parseDay(item.date),
    title: parseText(item.title, 160),
    sourceUpdatedAt: parseText(item.sourceUpdatedAt, 64),
  })
  return { key, type, id, label, ...optionalFields, references: sanitizeReferences(item.references) }
}

export function sanitizeReferences(input: unknown): ReflectionCitationReference[] {
  const references = new Map<string, ReflectionCitationReference>()
  for (const item of findObjects(input, MAX_REFERENCES_PER_CITATION)) {
    const reference = parseReference(item)
    if (!reference) continue
    const identity = JSON.stringify(reference)
    if (!references.has(identity)) references.set(identity, reference)
  }
  return [...references.values()]
}

function parseReference(item: Record<string, unknown>): ReflectionCitationReference | null {
  const anchor = parseText(item.anchor, MAX_CITATION_ANCHOR_LENGTH)
  const kind = REFERENCE_KINDS.find((kind) => kind === item.kind)
  if (!anchor || anchor.includes('[[') || !kind) return null
  const excerpt = parseText(item.excerpt, MAX_CITATION_EXCERPT_LENGTH)
  const origin = EVIDENCE_ORIGINS.find((origin) => origin === item.origin)
  return omitUndefined({ anchor, kind, excerpt, origin })
}

function findObjects(input: unknown, maxItems: number): Record<string, unknown>[] {
  const items: unknown[] = Array.isArray(input) ? input.slice(0, maxItems) : []
  return items.filter((item) => typeof item === 'object' && item !== null) as Record<string, unknown>[]
}

function parseText(value: unknown, maxLength: number): string | undefined {
  if (typeof value !== 'string') return undefined
  return cutText(value.trim(), maxLength) || undefined
}

function parseDay(value: unknown): DayKey | undefined {
  return typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value) ? value : undefined
}

function omitUndefined<Item extends object>(item: Item): Item {
  return Object.fromEntries(Object.entries(item).filter(([, value]) => value !== undefined)) as Item
}
