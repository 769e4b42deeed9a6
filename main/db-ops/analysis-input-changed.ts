/**
 * Thrown when the journal has changed while a model was working on it, so that its reply no longer fits. Nothing of the
 * reply is stored. This isn't a failure: the day is analysed again with its current text.
 */
export class AnalysisInputChangedError extends Error {
  override name = 'AnalysisInputChangedError'
}
