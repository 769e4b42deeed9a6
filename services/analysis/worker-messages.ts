import type { ExtractionResult } from './extraction-schemas.ts'
import type { PreparedMaterialization } from './prepared-materialization.ts'

/** The one message that the preparation worker gets, and the one that it answers. */
export type ToAnalysisWorker = ExtractionResult
export type FromAnalysisWorker = { prepared: PreparedMaterialization } | { error: string }
