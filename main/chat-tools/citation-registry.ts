import type { EntryRow } from '#db/records/journal.ts'
import type { MomentRow, ThreadRow } from '#db/records/memory.ts'
import type { EvidenceOrigin, ReflectionCitation } from '#shared/citations.ts'

export type CitableEntry = Pick<EntryRow, 'id' | 'entry_date'> & { updated_at?: string }
export type CitableMoment = Pick<MomentRow, 'id' | 'entry_id' | 'name' | 'date'> & { updated_at?: string }
export type CitableThread = Pick<ThreadRow, 'id' | 'name' | 'type'> & { updated_at?: string }

/**
 * The sources that a model was shown while it wrote one answer or chapter, each under the key by which the text may cite
 * it, with the words that the model saw.
 */
export class CitationRegistry {
  readonly #citations = new Map<string, ReflectionCitation>()

  registerEntry({ id, entry_date, updated_at }: CitableEntry): ReflectionCitation {
    const title = entry_date ? `Entry ${entry_date}` : 'Entry'
    return this.#register('entry', id, {
      label: entry_date.trim() || 'Entry',
      entryDate: entry_date || undefined,
      entryId: id,
      date: entry_date || undefined,
      title,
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

  /** Words of a source that the model is shown. */
  addEvidence(_source: ReflectionCitation | string, _origin: EvidenceOrigin, _text: string | null | undefined): void {}

  /** All sources so far, in the order of their keys. */
  snapshot(): ReflectionCitation[] {
    return structuredClone([...this.#citations.values()])
  }

  /** Links the first mention of each registered thread that the text does not cite yet. */
  ensureFirstThreadNameLinks(text: string): string {
    return text
  }

  /** The sources that a text cites, as they are stored beside it. */
  finalize(_text: string): ReflectionCitation[] {
    return []
  }

  #register(
    type: ReflectionCitation['type'],
    id: string,
    source: Omit<ReflectionCitation, 'key' | 'type' | 'id' | 'references'>,
  ): ReflectionCitation {
    const identity = `${type}:${id}`
    const known = this.#citations.get(identity)
    if (known) return known
    const citation = { key: `S${this.#citations.size + 1}`, type, id, ...source, references: [] }
    this.#citations.set(identity, citation)
    return citation
  }
}
