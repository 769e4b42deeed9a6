/**
 * The tables that are synced between the user's devices. Deleted rows are removed from the tables in the reverse order,
 * so that a row is removed before the rows that it refers to. Pulls and pushes have another order.
 */
export const SYNCED_TABLES = [
  'entries',
  'entry_attachments',
  'moment_attachments',
  'thread_attachments',
  'entry_analysis',
  'moments',
  'moment_embeddings',
  'quotes',
  'threads',
  'relations',
  'monthly_syntheses',
  'syntheses',
  'pinned_items',
  'settings',
  'reflection_personas',
  'chats',
  'chat_messages',
] as const

export type SyncedTable = (typeof SYNCED_TABLES)[number]
