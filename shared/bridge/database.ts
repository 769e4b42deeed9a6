/*
 * Types the requests that prepare the database and report its state.
 */
import type { DatabasePreparationResult } from '../database-preparation.ts'

export interface DatabaseRequests {
  'db:init': () => DatabasePreparationResult
  'db:isInitialized': () => boolean
}
