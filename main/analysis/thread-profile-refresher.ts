import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import type { AccessToken } from '#services/ai/chat-types.ts'
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { notifyAnalysisCompleted } from './analysis-notices.ts'
import { log, type StageOptions } from './stages.ts'
import { refreshThreadProfiles } from './thread-profile-updates.ts'

interface RefresherOptions {
  accessToken: AccessToken
  proxyUrl: string
  /** Returns whether the journal is open and the AI service can be used. */
  mayRun: () => boolean
}

/** Updates the profiles of threads (their `summary`) in the background. The analysis of entries doesn't wait for it. */
export class ThreadProfileRefresher {
  readonly #options: RefresherOptions
  /** The moments that were linked to each thread since the last update of its profile. */
  #pendingSummaries = new Map<string, Set<string>>()
  /** Aborts the running update. */
  #summaryController: AbortController | null = null

  constructor(options: RefresherOptions) {
    this.#options = options
  }

  /** Remembers which moments were linked to each thread. Call `refreshSummaries` to update the threads' profiles. */
  addLinkedMoments(momentIdsByThread: Map<string, Set<string>>): void {
    for (const [threadId, momentIds] of momentIdsByThread) {
      const pendingIds = this.#pendingSummaries.get(threadId) ?? []
      this.#pendingSummaries.set(threadId, new Set([...momentIds, ...pendingIds]))
    }
  }

  /** Starts an update of all thread profiles that are due, unless an update is already running. */
  refreshSummaries(): void {
    if (this.#summaryController || !this.#options.mayRun()) return
    this.#summaryController = new AbortController()
    void this.#runUpdate(this.#summaryController.signal)
  }

  /** Aborts the running update. No thread is forgotten: the next update finds all threads whose profiles are due. */
  stop(): void {
    const controller = this.#summaryController
    this.#summaryController = null
    this.#pendingSummaries.clear()
    controller?.abort(new Error('Analysis interrupted'))
  }

  /** Errors are handled here, so the promise never rejects. */
  async #runUpdate(signal: AbortSignal): Promise<void> {
    const momentIdsByThread = this.#pendingSummaries
    this.#pendingSummaries = new Map()
    let threadCount = 0
    try {
      const { accessToken, proxyUrl } = this.#options
      threadCount = await analysisRequestPolicy.run(signal, (requestSignal) =>
        refreshThreadProfilesWithRetry(momentIdsByThread, { accessToken, proxyUrl, signal: requestSignal }),
      )
    } catch (error) {
      if (!signal.aborted) log.warn('Thread summary refresh paused', getAiErrorDiagnostics(error))
    }
    if (signal.aborted) return
    this.#summaryController = null
    if (this.#pendingSummaries.size > 0) this.refreshSummaries()
    else if (threadCount > 0) notifyAnalysisCompleted()
  }
}

/** Returns the number of threads whose profiles needed an update. */
async function refreshThreadProfilesWithRetry(
  momentIdsByThread: Map<string, Set<string>>,
  options: StageOptions,
): Promise<number> {
  const { count, outdatedIds } = await refreshThreadProfiles(momentIdsByThread, options)
  if (outdatedIds.length > 0) {
    // These threads have changed during the first request, so their new profiles weren't stored. Update them once more.
    const threadsWithoutNewMoments = new Map(outdatedIds.map((id) => [id, new Set<string>()]))
    await refreshThreadProfiles(threadsWithoutNewMoments, options)
  }
  return count
}
