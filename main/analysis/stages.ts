/** What all stages of an analysis have in common: how they reach the service, how they fail, and what they log. */

import type { AccessToken } from '#services/ai/chat-types.ts'
import { createLogger } from '#services/logging/logger.ts'

export const log = createLogger('AI')

export interface StageOptions {
  /** Asked before every request, since a batch may outlive its token. */
  accessToken: AccessToken
  proxyUrl: string
  signal: AbortSignal
}

/** Of one request. */
export const STAGE_TIMEOUT_MS = 600_000

/** From this probability on, a yes is a yes. */
export const DECISION_THRESHOLD = 0.5

/** Of a moment's text beside threads. A pasted chat would leave them no room, and a long journal has thousands. */
export const MAX_MOMENT_TOKENS = 12_000

/** The steps as the log and a failed entry name them. */
export type StageName = 'Extract moments' | 'Find threads' | 'Link threads'

export class AnalysisStageError extends Error {
  override name = 'AnalysisStageError'
  constructor(
    readonly stage: StageName,
    cause: unknown,
  ) {
    super(`${stage} failed`, { cause })
  }
}

const SLOW_STAGE_THRESHOLD_MS = 120_000

export function logStageCompleted(stage: StageName, startedAt: number, metrics: object = {}): void {
  const durationMs = Date.now() - startedAt
  log.debug('AI stage completed', { stage, durationMs, ...metrics })
  if (durationMs < SLOW_STAGE_THRESHOLD_MS) return
  log.warn(`${stage} was unusually slow; analysis is continuing normally`, {
    duration: formatHumanDuration(durationMs),
  })
}

/** "12.5s" or "2m05s". */
export function formatHumanDuration(durationMs: number): string {
  if (durationMs < 60_000) return `${(durationMs / 1000).toFixed(1)}s`
  const seconds = Math.round(durationMs / 1000)
  return `${Math.floor(seconds / 60)}m${String(seconds % 60).padStart(2, '0')}s`
}
