/**
 * The 17 tables that other devices share. This is the order of local upkeep: rows are deleted for good in its reverse,
 * so that the references do the rest. Pulling and pushing have an order of their own.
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
