/** The sources of an answer or a chapter, as they are stored beside its text. */

import { cutText } from './cut-text.ts'
import type { DayKey } from './day-key.ts'

/** What of a source a model was shown. */
const EVIDENCE_ORIGINS = ['entry_content', 'moment_description', 'moment_summary', 'thread_summary'] as const
export type EvidenceOrigin = (typeof EVIDENCE_ORIGINS)[number]

/** A place in a text that cites a source. */
export interface ReflectionCitationReference {
  /** The visible words that carry the citation. */
  anchor: string
  /** "exact_quote" when the words stand in the source. */
  kind: 'exact_quote' | 'reference'
  excerpt?: string
  origin?: EvidenceOrigin
}

/** A source of an answer or a chapter, stored beside the text that names it by its key. */
export interface ReflectionCitation {
  /** "S1", "S2" and so on; means something only beside its text. */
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

/** Whatever is stored there, the answer is a list that can be shown. */
export function parseStoredReflectionCitations(stored: string | null | undefined): ReflectionCitation[] {
  if (!stored) return []
  try {
    return sanitizeReflectionCitations(JSON.parse(stored))
  } catch {
    return []
  }
}

export function serializeReflectionCitations(citations: ReflectionCitation[]): string | null {
  const sound = sanitizeReflectionCitations(citations)
  return sound.length > 0 ? JSON.stringify(sound) : null
}

/** Keeps the sound ones of a list, and of these only what belongs there. Of two with one key the first stays. */
export function sanitizeReflectionCitations(input: unknown): ReflectionCitation[] {
  const citations = new Map<string, ReflectionCitation>()
  for (const item of objectsAmongFirst(input, MAX_CITATIONS)) {
    const key = readText(item.key, 16)
    const type = SOURCE_TYPES.find((type) => type === item.type)
    const id = readText(item.id, 128)
    const label = readText(item.label, 160)
    if (!key || !isCitationMarkerKey(key) || !type || !id || !label || citations.has(key)) continue
    citations.set(key, {
      ...withoutGaps({
        key,
        type,
        id,
        label,
        entryDate: readDay(item.entryDate),
        entryId: readText(item.entryId, 128),
        date: readDay(item.date),
        title: readText(item.title, 160),
        sourceUpdatedAt: readText(item.sourceUpdatedAt, 64),
      }),
      references: sanitizeReferences(item.references),
    })
  }
  return [...citations.values()]
}

export function sanitizeReferences(input: unknown): ReflectionCitationReference[] {
  const references = new Map<string, ReflectionCitationReference>()
  for (const item of objectsAmongFirst(input, MAX_REFERENCES_PER_CITATION)) {
    const anchor = readText(item.anchor, MAX_CITATION_ANCHOR_LENGTH)
    const kind = REFERENCE_KINDS.find((kind) => kind === item.kind)
    if (!anchor || anchor.includes('[[') || !kind) continue
    const excerpt = readText(item.excerpt, MAX_CITATION_EXCERPT_LENGTH)
    const origin = EVIDENCE_ORIGINS.find((origin) => origin === item.origin)
    const identity = JSON.stringify([anchor, kind, excerpt, origin])
    if (!references.has(identity)) references.set(identity, withoutGaps({ anchor, kind, excerpt, origin }))
  }
  return [...references.values()]
}

/** A list is cut before any of it is judged. */
function objectsAmongFirst(input: unknown, count: number): Record<string, unknown>[] {
  const items: unknown[] = Array.isArray(input) ? input.slice(0, count) : []
  return items.filter((item) => typeof item === 'object' && item !== null) as Record<string, unknown>[]
}

function readText(value: unknown, length: number): string | undefined {
  return typeof value === 'string' ? cutText(value.trim(), length) || undefined : undefined
}

function readDay(value: unknown): DayKey | undefined {
  return typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value) ? value : undefined
}

/** What is absent is left out, never stored as null. */
function withoutGaps<Item extends object>(item: Item): Item {
  return Object.fromEntries(Object.entries(item).filter(([, value]) => value !== undefined)) as Item
}
