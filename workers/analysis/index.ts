/**
 * One process an entry: it gets what the models made of it and answers with what can be written into the journal. Reading
 * a long text would hold up the main process.
 */

import { validateExtractionResult } from '#services/analysis/extraction-schemas.ts'
import type { FromAnalysisWorker, ToAnalysisWorker } from '#services/analysis/worker-messages.ts'
import { openWorkerPort } from '#services/worker-port.ts'
import { errorText } from '#shared/error-text.ts'
import { prepareMaterialization } from './prepare-materialization.ts'

const port = openWorkerPort<FromAnalysisWorker, ToAnalysisWorker>()
if (!port) throw new Error('Analysis preparation needs a utility process, which the main process starts')

let isAsked = false
port.onMessage((extraction) => {
  if (isAsked) return
  isAsked = true
  void answerTo(extraction).then(port.postMessage)
})

async function answerTo(extraction: ToAnalysisWorker): Promise<FromAnalysisWorker> {
  try {
    return { prepared: await prepareMaterialization(validateExtractionResult(extraction)) }
  } catch (error) {
    return { error: errorText(error) }
  }
}
