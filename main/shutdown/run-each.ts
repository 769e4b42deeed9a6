import type { Logger } from '#services/logging/logger.ts'

const PATIENCE_MS = 10_000

/**
 * Runs steps one after the other, each under its own guard: on the way out of the journal none may keep the next from
 * closing the database or wiping the key, neither by failing nor by never ending. Both are logged as `failure`.
 */
export async function runEach(log: Logger, failure: string, steps: (() => unknown)[]): Promise<void> {
  for (const step of steps) {
    let timer: NodeJS.Timeout | undefined
    const tooLate = new Promise<never>((_resolve, reject) => {
      timer = setTimeout(() => reject(new Error(`Not done after ${PATIENCE_MS / 1000} seconds`)), PATIENCE_MS)
    })
    try {
      await Promise.race([step(), tooLate])
    } catch (error) {
      log.error(failure, { error })
    } finally {
      clearTimeout(timer)
    }
  }
}
