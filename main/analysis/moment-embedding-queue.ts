/** Lets the service turn moments into vectors in the background, so that they are found by meaning. */
export class MomentEmbeddingQueue {
  constructor(readonly proxyUrl: string) {}

  initialize(_userId: string, _accessToken: string): void {}

  updateAccessToken(_accessToken: string): void {}

  /** From now on it runs whenever something may be due. */
  start(): void {}

  /** Also forgets the user, so that it does nothing until it is initialised again. */
  stop(): void {}

  /** Asks for a run, at first only over the moments of this entry if one is given. */
  schedule(_entryId?: string): void {}

  canRun(): boolean {
    return false
  }
}
