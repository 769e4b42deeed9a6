/**
 * The preparation worker. It converts the extracted moments of one entry into the form in which they are stored. In the
 * main process, parsing a long text would block the window.
 */

import { validateExtractionResult } from '#services/analysis/extraction-schemas.ts'
import type { FromAnalysisWorker, ToAnalysisWorker } from '#services/analysis/worker-messages.ts'
import { openWorkerPort } from '#services/worker-port.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { prepareMaterialization } from './prepare-materialization.ts'

const port = openWorkerPort<FromAnalysisWorker, ToAnalysisWorker>()
if (!port) throw new Error('Analysis preparation needs a utility process, which the main process starts')

let hasReceivedExtraction = false
port.onMessage((extraction) => {
  if (hasReceivedExtraction) return
  hasReceivedExtraction = true
  port.postMessage(prepareOrReturnError(extraction))
})

function prepareOrReturnError(extraction: ToAnalysisWorker): FromAnalysisWorker {
  try {
    return { prepared: prepareMaterialization(validateExtractionResult(extraction)) }
  } catch (error) {
    return { error: getErrorMessage(error) }
  }
}
