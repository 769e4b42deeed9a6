import type { DayKey } from './day-key.ts'

/** What of a source a model was shown. */
export type EvidenceOrigin = 'entry_content' | 'moment_description' | 'moment_summary' | 'thread_summary'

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
