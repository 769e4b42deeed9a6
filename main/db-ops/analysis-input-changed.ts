/**
 * The journal no longer says what a model was shown, so nothing of its answer was stored. That is no failure: the day is
 * looked at again as it is now.
 */
export class AnalysisInputChangedError extends Error {
  override name = 'AnalysisInputChangedError'
}
