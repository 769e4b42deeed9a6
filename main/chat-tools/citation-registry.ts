import type { EntryRow } from '#db/records/journal.ts'
import type { MomentRow, ThreadRow } from '#db/records/memory.ts'
import {
  createCitationLink,
  filterCitationsForContent,
  getCitationAnchorMarkers,
  getCitationMarkerKeys,
} from '#shared/citation-markers.ts'
import { type EvidenceOrigin, MAX_REFERENCES_PER_CITATION, type ReflectionCitation } from '#shared/citations.ts'
import { buildReference, type EvidenceCandidate } from './evidence.ts'
import { findFirstPlainName } from './plain-names.ts'

export type CitableEntry = Pick<EntryRow, 'id' | 'entry_date'> & { updated_at?: string }
export type CitableMoment = Pick<MomentRow, 'id' | 'entry_id' | 'name' | 'date'> & { updated_at?: string }
export type CitableThread = Pick<ThreadRow, 'id' | 'name' | 'type'> & { updated_at?: string }

/**
 * The sources that a model was given while it wrote one answer or chapter, and the texts of these sources that it has
 * read. The model cites a source by its key: "S1", "S2" and so on. A source that is registered again keeps its first
 * key and details.
 */
export class CitationRegistry {
  readonly #citations = new Map<string, ReflectionCitation>()
  readonly #evidence = new Map<string, EvidenceCandidate[]>()

  registerEntry({ id, entry_date, updated_at }: CitableEntry): ReflectionCitation {
    return this.#register('entry', id, {
      label: entry_date,
      entryDate: entry_date,
      entryId: id,
      date: entry_date,
      title: `Entry ${entry_date}`,
      sourceUpdatedAt: updated_at,
    })
  }

  registerMoment({ id, entry_id, name, date, updated_at }: CitableMoment): ReflectionCitation {
    return this.#register('moment', id, {
      label: name?.trim() || date || 'Moment',
      entryId: entry_id,
      date,
      title: name ?? undefined,
      sourceUpdatedAt: updated_at,
    })
  }

  registerThread({ id, name, type, updated_at }: CitableThread): ReflectionCitation {
    return this.#register('thread', id, {
      label: name?.trim() || type || 'Thread',
      title: name ?? undefined,
      sourceUpdatedAt: updated_at,
    })
  }

  /** Adds text of a source that the model was given. Quotes in the answer are later compared with this text. */
  addEvidence({ key }: Pick<ReflectionCitation, 'key'>, origin: EvidenceOrigin, sourceText: string | null): void {
    const text = sourceText?.trim()
    if (!text) return
    const evidence = this.#evidence.get(key) ?? []
    const isKnown = evidence.some((known) => known.origin === origin && known.text === text)
    if (!isKnown) this.#evidence.set(key, [...evidence, { origin, text }])
  }

  /** Returns copies of all sources, ordered by key. */
  snapshot(): ReflectionCitation[] {
    return structuredClone([...this.#citations.values()])
  }

  /** Turns the first mention of each thread into a citation link, unless the text already cites the thread. */
  ensureFirstThreadNameLinks(text: string): string {
    const citedKeys = getCitationMarkerKeys(text)
    let linkedText = text
    for (const { type, key, title } of this.#citations.values()) {
      const name = title?.trim()
      if (type !== 'thread' || !name || citedKeys.has(key)) continue
      if (/[[\]\r\n]/.test(name)) continue // a link can't contain brackets or line breaks
      const start = findFirstPlainName(linkedText, name)
      if (start === null) continue
      const end = start + name.length
      linkedText = linkedText.slice(0, start) + createCitationLink(name, key) + linkedText.slice(end)
    }
    return linkedText
  }

  /**
   * Returns the sources that the text cites, in the form in which the database stores them. The text may be incomplete:
   * while an answer is being written, this is called several times.
   */
  finalize(text: string): ReflectionCitation[] {
    const anchorsByKey = new Map<string, Set<string>>()
    for (const { key, anchor } of getCitationAnchorMarkers(text)) {
      const anchors = anchorsByKey.get(key) ?? new Set()
      anchorsByKey.set(key, anchors.add(anchor))
    }
    const citations = [...this.#citations.values()].map((citation) => {
      const anchors = [...(anchorsByKey.get(citation.key) ?? [])].slice(0, MAX_REFERENCES_PER_CITATION)
      const evidence = this.#evidence.get(citation.key) ?? []
      return { ...citation, references: anchors.map((anchor) => buildReference(anchor, evidence)) }
    })
    return filterCitationsForContent(text, citations)
  }

  #register(
    type: ReflectionCitation['type'],
    id: string,
    details: Omit<ReflectionCitation, 'key' | 'type' | 'id' | 'references'>,
  ): ReflectionCitation {
    const identity = `${type}:${id}`
    const known = this.#citations.get(identity)
    if (known) return known
    const citation = { key: `S${this.#citations.size + 1}`, type, id, ...details, references: [] }
    this.#citations.set(identity, citation)
    return citation
  }
}
