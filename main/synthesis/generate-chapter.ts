/** Lets the model write the chapter of a month, checks the answer and stores it. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AccessToken, AiRequestOptions } from '#services/ai/chat-types.ts'
import { generateAndConvertObject } from '#services/ai/structured-output.ts'
import { serializeReflectionCitations } from '#shared/citations.ts'
import { MODEL_FOR } from '#shared/models.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getSynthesis, upsertSynthesis } from '../db-ops/chapters.ts'
import { createChapterDocumentGenerationSchema } from './chapter-answer.ts'
import { buildSynthesisMessages, SYNTHESIS_PROMPT_VERSION } from './chapter-prompt.ts'
import { type FinalizedChapter, finalizeSynthesisDocumentCitations } from './finalize-chapter.ts'
import { getMinimumSynthesisSceneCount, type MonthSources, readMonthSources } from './month-sources.ts'

interface GenerationOptions {
  userId: string
  period: SynthesisPeriod
  accessToken: AccessToken
  proxyUrl: string
  signal: AbortSignal
}

/**
 * Writes and stores a chapter. Throws an error if the model gives no usable answer or the signal is aborted. Returns
 * false if another device has written the chapter in the meantime. In all these cases, nothing is stored.
 */
export async function generateSynthesis({ userId, period, signal, ...service }: GenerationOptions): Promise<boolean> {
  const start = { at: new Date(), former: getSynthesis(period) }
  const month = readMonthSources(period)
  await nextTurn() // let the main process handle requests of the window before the next step
  const llm = { ...service, model: MODEL_FOR.chapters, reasoning_effort: 'high', signal } as const
  const { document, citations } = await requestChapter(period, month, llm)
  await nextTurn()
  signal.throwIfAborted()
  const writtenChapter = {
    document,
    sourceData: month.sourceData,
    citations: serializeReflectionCitations(citations),
    promptVersion: SYNTHESIS_PROMPT_VERSION,
    model: MODEL_FOR.chapters,
  }
  return upsertSynthesis(userId, period, writtenChapter, start)
}

function requestChapter(
  period: SynthesisPeriod,
  month: MonthSources,
  llm: AiRequestOptions,
): Promise<FinalizedChapter> {
  const minimumSceneCount = getMinimumSynthesisSceneCount(month.sourceData)
  const sourcesJson = JSON.stringify(month.promptPayload)
  const messages = buildSynthesisMessages({ period, sourcesJson, minimumSceneCount })
  const schema = createChapterDocumentGenerationSchema(minimumSceneCount)
  return generateAndConvertObject(messages, schema, 'chapter_document_v1', llm, (answer) => {
    const chapter = finalizeSynthesisDocumentCitations(answer, period, month)
    if (!chapter) throw new Error('Synthesis returned an invalid chapter document')
    return chapter
  })
}
