/**
 * Entry analysis and chapter writing never ask the AI at the same time. While days wait for their analysis, no chapter is
 * begun; one that is being written is finished first. The other background work needs no turn.
 */

import { createEvent } from '#services/in-process-event.ts'

export class AiWorkCoordinator {
  #analysisDemand = false
  #holder: 'analysis' | 'synthesis' | null = null
  readonly #changed = createEvent<void>('ai-work-changed')

  /** A listener may take the turn, or give it back, while it hears. */
  readonly onChanged = this.#changed.on

  /** Whether days wait, so that the next turn is the analysis's. */
  setAnalysisDemand(demand: boolean): void {
    if (demand === this.#analysisDemand) return
    this.#analysisDemand = demand
    this.#changed.emit()
  }

  /** Also answers yes to an analysis that has the turn already. */
  tryAcquireAnalysis(): boolean {
    if (!this.#holder) this.#setHolder('analysis')
    return this.#holder === 'analysis'
  }

  releaseAnalysis(): void {
    if (this.#holder === 'analysis') this.#setHolder(null)
  }

  /** Answers yes only when the turn was given now. */
  tryAcquireSynthesis(): boolean {
    if (this.#holder || this.#analysisDemand) return false
    this.#setHolder('synthesis')
    return true
  }

  releaseSynthesis(): void {
    if (this.#holder === 'synthesis') this.#setHolder(null)
  }

  #setHolder(holder: 'analysis' | 'synthesis' | null) {
    this.#holder = holder
    this.#changed.emit()
  }
}

export const aiWorkCoordinator = new AiWorkCoordinator()
