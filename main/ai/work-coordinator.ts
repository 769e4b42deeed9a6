/**
 * Makes sure that entries are never analysed while a chapter is being written. As long as entries are waiting for their
 * analysis, no new chapter is started. A chapter that is already being written is finished first. Other background work
 * doesn't need to wait.
 */

import { createEvent } from '#services/in-process-event.ts'

export class AiWorkCoordinator {
  #analysisDemand = false
  #activeWork: 'analysis' | 'synthesis' | null = null
  readonly #changed = createEvent<void>('ai-work-changed')

  /**
   * Adds a listener. It is called when analysis or a chapter starts or ends, and when the demand for analysis changes.
   * A listener may itself start or end such work.
   */
  readonly onChanged = this.#changed.on

  /** Sets whether entries are waiting for their analysis. As long as they are waiting, no new chapter is started. */
  setAnalysisDemand(demand: boolean): void {
    if (demand === this.#analysisDemand) return
    this.#analysisDemand = demand
    this.#changed.emit()
  }

  /** Call this before analysing entries. Returns false if they must wait, because a chapter is being written. */
  tryAcquireAnalysis(): boolean {
    if (!this.#activeWork) this.#setActiveWork('analysis')
    return this.#activeWork === 'analysis'
  }

  releaseAnalysis(): void {
    if (this.#activeWork === 'analysis') this.#setActiveWork(null)
  }

  /**
   * Call this before writing a chapter. Returns false if the chapter must wait, because analysis or another chapter is
   * in progress, or because entries are waiting for their analysis.
   */
  tryAcquireSynthesis(): boolean {
    if (this.#activeWork || this.#analysisDemand) return false
    this.#setActiveWork('synthesis')
    return true
  }

  releaseSynthesis(): void {
    if (this.#activeWork === 'synthesis') this.#setActiveWork(null)
  }

  #setActiveWork(activeWork: 'analysis' | 'synthesis' | null) {
    this.#activeWork = activeWork
    this.#changed.emit()
  }
}

export const aiWorkCoordinator = new AiWorkCoordinator()
