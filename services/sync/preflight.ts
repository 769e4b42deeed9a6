import { SYNC_TABLES } from '#shared/sync-tables.ts'
import type { BackendClient } from '../backend/client.ts'
import { fatalSyncError, getSyncIssue } from '../backend/errors.ts'
import { createLogger } from '../logging/logger.ts'

const log = createLogger('SyncPreflight')

/** Throws if the backend would refuse to return the rows of a synced table. Fetches no rows. */
export async function preflightPullSchema(client: BackendClient, userId: string): Promise<void> {
  for (const { name: table, pullColumns } of SYNC_TABLES) {
    const { error } = await client.from(table).select(pullColumns).eq('user_id', userId).limit(0).retry(false)
    if (!error) continue
    const { message, code } = getSyncIssue(error)
    log.error('Full-resync preflight failed', { table, error: message, code })
    throw fatalSyncError(`Full-resync preflight failed for ${table}`, error)
  }
}
