import type { Logger } from '#services/logging/logger.ts'

/**
 * Runs steps one after the other, each under its own guard: on the way out of the journal none may keep the next from
 * closing the database or wiping the key. What fails is logged as `failure`.
 */
export async function runEach(log: Logger, failure: string, steps: (() => unknown)[]): Promise<void> {
  for (const step of steps) {
    try {
      await step()
    } catch (error) {
      log.error(failure, { error })
    }
  }
}
