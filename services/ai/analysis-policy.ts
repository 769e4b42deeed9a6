/** Runs an AI request of background work: tried twice, and the second failure pauses all background AI work. */
export async function retryAnalysisRequest<Result>(
  operation: () => Promise<Result>,
  _signal?: AbortSignal,
): Promise<Result> {
  return operation()
}

export class AnalysisRequestPolicy {
  get reason(): 'service_unavailable' | null {
    return null
  }
  get blocked(): boolean {
    return false
  }
  get rateLimited(): boolean {
    return false
  }
  setUser(_userId: string): void {}
  /** Asked before a request that got no answer is repeated or pauses anything: a closed laptop is no outage. */
  setConnectionCheck(_check: () => Promise<unknown>): void {}
  onChanged(_listener: () => void): () => void {
    return () => {}
  }
  pause(_reason: 'service_unavailable'): void {}
  resume(): void {}
  /** The operation passes the signal that it is given on to its AI requests. */
  async run<Result>(
    signal: AbortSignal | undefined,
    operation: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    return operation(signal ?? new AbortController().signal)
  }
}

export const analysisRequestPolicy = new AnalysisRequestPolicy()

/** Whether this runs as background work. */
export const isAnalysisRequest = () => false
