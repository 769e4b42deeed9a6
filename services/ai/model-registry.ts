import { createLogger } from '../logging/logger.ts'

const log = createLogger('ModelRegistry')

/** Whoever signs in has the models looked up. They all stand in `shared/models.ts`, so there is nothing to ask. */
export async function refreshModelRegistry(): Promise<void> {
  log.debug('Model registry refresh skipped (hardcoded models)')
}
