import type { SyncColumns } from './sync-columns.ts'

/** Row of `moments`: something that happened or was felt, which the analysis has extracted from an entry. */
export interface MomentRow extends SyncColumns {
  id: string
  entry_id: string
  name: string | null
  summary: string | null
  /** Editor blocks as JSON. Only old moments have this. Newer ones have a `content` instead. */
  description: string | null
  /** In the database, this column is called `type`. Only old moments have a value. */
  legacy_type: string | null
  /** In the database, this column is called `importance`. Only old moments have a value. */
  legacy_importance: number | null
  /** The day of the moment's entry. */
  date: string
  /** Markdown, in which mentions of threads may be links. */
  content: string | null
  significance: 'low' | 'medium' | 'high' | null
  /** From 0 to 1. Null until the AI has rated the moment. */
  significance_score: number | null
  enrichment_status: 'not_enriched' | 'enriched'
  /**
   * What the AI still has to add to the moment: everything ("all"), or only what depends on its threads, such as the
   * links to them ("anchors").
   */
  enrichment_scope: 'all' | 'anchors'
  enrichment_revision: number
  discovery_status: 'pending' | 'done'
  linking_status: 'pending' | 'done'
  emotion_tags: string[] | null
}

/** Row of `moment_attachments`: links an image of an entry to a moment that it belongs to. */
export interface MomentAttachmentRow extends SyncColumns {
  id: string
  moment_id: string
  attachment_id: string
}

/**
 * Row of `moment_embeddings`: the vector of a moment, for searching by meaning. A moment has at most one such row that
 * isn't deleted.
 */
export interface MomentEmbeddingRow extends SyncColumns {
  id: string
  moment_id: string
  model: string
  dimensions: number
  /** "ready" if there is a vector, and "stale" if it has to be computed. */
  status: 'stale' | 'ready'
  /** A unit vector, stored as 32-bit floats in little-endian order. `dimensions` is the number of floats. */
  vector: Uint8Array | null
}

/** Row of `quotes`: a sentence from the entry, word for word, that belongs to a moment. */
export interface QuoteRow extends SyncColumns {
  id: string
  moment_id: string
  content: string
}

/** Row of `threads`: a person, an interest or a matter that many moments are about. */
export interface ThreadRow extends SyncColumns {
  id: string
  name: string | null
  type: 'HEALTH' | 'RELATIONSHIP' | 'WORK' | 'INTEREST' | null
  /** The thread's profile. Null while the AI still has to write or rewrite it. */
  summary: string | null
  /** Not used. Always 0. */
  summary_moment_count: number
}

/** Row of `thread_attachments`: links an image of an entry to a thread that it belongs to. */
export interface ThreadAttachmentRow extends SyncColumns {
  id: string
  thread_id: string
  attachment_id: string
}

/**
 * Row of `relations`: connects a moment with a thread. The database doesn't prevent two rows for the same pair. The
 * code that inserts rows has to check this.
 */
export interface RelationRow extends SyncColumns {
  id: string
  moment_id: string
  thread_id: string
  entry_id: string
  /** How important the moment is for the thread, from 0 to 1. */
  significance_score: number | null
  tags: string[] | null
}
