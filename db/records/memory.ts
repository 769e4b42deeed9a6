import type { SyncColumns } from './sync-columns.ts'

/** `moments`: one moment that the analysis cut from an entry. */
export interface MomentRow extends SyncColumns {
  id: string
  entry_id: string
  name: string | null
  summary: string | null
  /** Editor blocks as JSON, only in moments from before `content`. */
  description: string | null
  /** Column `type`, only in older moments. */
  legacy_type: string | null
  /** Column `importance`, only in older moments. */
  legacy_importance: number | null
  /** The day of its entry. */
  date: string
  /** Markdown, which may carry thread annotations. */
  content: string | null
  significance: 'low' | 'medium' | 'high' | null
  /** 0 to 1; null until assessed. */
  significance_score: number | null
  enrichment_status: 'not_enriched' | 'enriched'
  /** What the next enrichment covers: everything, or only thread annotations and relation scores. */
  enrichment_scope: 'all' | 'anchors'
  enrichment_revision: number
  discovery_status: 'pending' | 'done'
  linking_status: 'pending' | 'done'
  emotion_tags: string[] | null
}

/** `moment_attachments`: an entry's image that belongs to a moment. */
export interface MomentAttachmentRow extends SyncColumns {
  id: string
  moment_id: string
  attachment_id: string
}

/** `moment_embeddings`: the search vector of a moment; at most one live row a moment. */
export interface MomentEmbeddingRow extends SyncColumns {
  id: string
  moment_id: string
  model: string
  dimensions: number
  /** "ready" exactly when the vector is there. */
  status: 'stale' | 'ready'
  /** `dimensions` little-endian 32-bit floats of unit length. */
  vector: Uint8Array | null
}

/** `quotes`: a verbatim quote of a moment's writing. */
export interface QuoteRow extends SyncColumns {
  id: string
  moment_id: string
  content: string
}

/** `threads`: something that runs through the journal, such as a person or a matter at work. */
export interface ThreadRow extends SyncColumns {
  id: string
  name: string | null
  type: 'HEALTH' | 'RELATIONSHIP' | 'WORK' | 'INTEREST' | null
  /** Null while it has to be written anew. */
  summary: string | null
  /** Unused; stays 0. */
  summary_moment_count: number
}

/** `thread_attachments`: an entry's image that belongs to a thread. */
export interface ThreadAttachmentRow extends SyncColumns {
  id: string
  thread_id: string
  attachment_id: string
}

/** `relations`: a moment is part of a thread. The file does not keep the pair unique; its writers do. */
export interface RelationRow extends SyncColumns {
  id: string
  moment_id: string
  thread_id: string
  /** The moment's entry. */
  entry_id: string
  /** How much the moment matters to the thread, 0 to 1. */
  significance_score: number | null
  tags: string[] | null
}
