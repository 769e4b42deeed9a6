/** Notifies other parts of the program and the windows about the progress of the analysis. */

import { createEvent } from '#services/in-process-event.ts'
import { notifyWindowsSoon } from '../ipc/notices.ts'

const analysisCompleted = createEvent<void>('analysis-completed')

/**
 * Emitted when no more days are waiting for their analysis, when images have been matched to moments, or when the
 * profiles of threads have been updated. After that, it may be possible to write more chapters.
 */
export const onAnalysisCompleted = analysisCompleted.on
export const notifyAnalysisCompleted = () => analysisCompleted.emit()

/** Tells the windows to load the analysis status of the days again. */
export function notifyAnalysisSchedulingChanged(): void {
  notifyWindowsSoon('analysis:scheduling-changed')
}
