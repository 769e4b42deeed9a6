/** Who hears how far the analysis of the days is. */

import { createEvent } from '#services/in-process-event.ts'
import { notifyWindowsSoon } from '../ipc/notices.ts'

const analysisCompleted = createEvent<void>('analysis-completed')

/** No day waits any more, or no image or thread of one: chapters may be written. */
export const onAnalysisCompleted = analysisCompleted.on
export const notifyAnalysisCompleted = () => analysisCompleted.emit()

/** The windows read the days' statuses again. */
export function notifyAnalysisSchedulingChanged(): void {
  notifyWindowsSoon('analysis:scheduling-changed')
}
