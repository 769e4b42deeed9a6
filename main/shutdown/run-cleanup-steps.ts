import type { Logger } from '#services/logging/logger.ts'

const STEP_TIMEOUT_MS = 10_000

/**
 * Runs steps one after the other. If a step throws or doesn't end within ten seconds, this logs `errorMessage` and
 * continues with the next step. For example, the key is wiped even if the database can't be closed.
 */
export async function runCleanupSteps(log: Logger, errorMessage: string, steps: (() => unknown)[]): Promise<void> {
  for (const step of steps) {
    try {
      await runWithTimeout(step)
    } catch (error) {
      log.error(errorMessage, { error })
    }
  }
}

async function runWithTimeout(step: () => unknown): Promise<void> {
  let timer: NodeJS.Timeout | undefined
  const timeout = new Promise<never>((_resolve, reject) => {
    const fail = () => reject(new Error(`Not done after ${STEP_TIMEOUT_MS / 1000} seconds`))
    timer = setTimeout(fail, STEP_TIMEOUT_MS)
  })
  try {
    await Promise.race([step(), timeout])
  } finally {
    clearTimeout(timer)
  }
}
