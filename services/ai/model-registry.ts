import { createLogger } from '../logging/logger.ts'

const log = createLogger('ModelRegistry')

/** Called when a user's analysis starts. It does nothing, because all models are listed in `shared/models.ts`. */
export async function refreshModelRegistry(): Promise<void> {
  log.debug('Model registry refresh skipped (hardcoded models)')
}
