import type { ExtractionResult } from './extraction-schemas.ts'
import type { PreparedMaterialization } from './prepared-materialization.ts'

/** The worker receives one message, sends one back, and is then stopped. */
export type ToAnalysisWorker = ExtractionResult
export type FromAnalysisWorker = { prepared: PreparedMaterialization } | { error: string }
