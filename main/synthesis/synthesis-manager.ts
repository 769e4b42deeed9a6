import type { AiWorkConfig } from '#config/environment.ts'
import type { SynthesisQueueState } from '#shared/synthesis.ts'

/** Will write a chapter for each completed month. Until then it writes none, and chapters written before stay readable. */
export class SynthesisManager {
  #running = false

  async initialize(_userId: string, _accessToken: string): Promise<void> {}

  start(): void {
    this.#running = true
  }

  async stop(): Promise<void> {
    this.#running = false
  }

  updateAccessToken(_accessToken: string): void {}

  getIsRunning(): boolean {
    return this.#running
  }

  getIsGenerating(): boolean {
    return false
  }

  getQueueState(): SynthesisQueueState {
    return { kind: 'idle' }
  }
}

let manager: SynthesisManager | null = null

export function initSynthesisManager(_config: AiWorkConfig): SynthesisManager {
  void shutdownSynthesisManager()
  manager = new SynthesisManager()
  return manager
}

export const getSynthesisManager = () => manager

export async function shutdownSynthesisManager(): Promise<void> {
  const stopping = manager
  manager = null
  await stopping?.stop()
}
