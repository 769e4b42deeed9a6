/** What all stages of the analysis share: the options for requests, time limits, errors and log entries. */

import type { AccessToken } from '#services/ai/chat-types.ts'
import { createLogger } from '#services/logging/logger.ts'

export const log = createLogger('AI')

export interface StageOptions {
  /**
   * Pass a function that returns the current token. It is called before every request, because a token can expire
   * during a long batch.
   */
  accessToken: AccessToken
  proxyUrl: string
  signal: AbortSignal
}

/** Time limit of one request. */
export const STAGE_TIMEOUT_MS = 600_000

/** Minimum probability at which the answer to a yes-or-no question counts as "yes". */
export const DECISION_THRESHOLD = 0.5

/**
 * Maximum length of a moment's text in a request that also contains threads. Without this limit, a pasted chat would
 * leave no space for the threads.
 */
export const MAX_MOMENT_TOKENS = 12_000

/** The names of the stages in the log, and in the stored status of a failed entry. */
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

/** Returns a text such as "12.5s" or "2m05s". */
export function formatHumanDuration(durationMs: number): string {
  if (durationMs < 60_000) return `${(durationMs / 1000).toFixed(1)}s`
  const seconds = Math.round(durationMs / 1000)
  return `${Math.floor(seconds / 60)}m${String(seconds % 60).padStart(2, '0')}s`
}
