/** Asks the model for the chapter of one month, and stores what holds up against the month. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AccessToken } from '#services/ai/chat-types.ts'
import { generateObject } from '#services/ai/structured-output.ts'
import { serializeReflectionCitations } from '#shared/citations.ts'
import { MODEL_FOR } from '#shared/models.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getSynthesis, upsertSynthesis } from '../db-ops/chapters.ts'
import { createChapterDocumentGenerationSchema } from './chapter-answer.ts'
import { buildSynthesisMessages, SYNTHESIS_PROMPT_VERSION } from './chapter-prompt.ts'
import { type FinalizedChapter, finalizeChapter } from './finalize-chapter.ts'
import { getMinimumSynthesisSceneCount, readMonthSources } from './month-sources.ts'

interface GenerationOptions {
  userId: string
  period: SynthesisPeriod
  accessToken: AccessToken
  proxyUrl: string
  signal: AbortSignal
}

/**
 * Rejects when no usable answer came, or when it was called off; then nothing is stored. False when another device was quicker.
 */
export async function generateSynthesis({ userId, period, signal, ...service }: GenerationOptions): Promise<boolean> {
  const begun = { at: new Date(), former: getSynthesis(period) }
  const month = readMonthSources(period)
  await nextTurn() // the window is served between the steps
  const minimumSceneCount = getMinimumSynthesisSceneCount(month.data)
  const sourcesJson = JSON.stringify(month.payload)
  const messages = buildSynthesisMessages({ period, sourcesJson, minimumSceneCount })
  const schema = createChapterDocumentGenerationSchema(minimumSceneCount)
  const llm = { ...service, model: MODEL_FOR.chapters, reasoning_effort: 'high', signal } as const
  let chapter = null as FinalizedChapter | null
  await generateObject(messages, schema, 'chapter_document_v1', llm, (answer) => {
    chapter = finalizeChapter(answer, period, month)
    if (!chapter) throw new Error('Synthesis returned an invalid chapter document')
  })
  await nextTurn()
  signal.throwIfAborted()
  const { document, citations } = chapter as FinalizedChapter
  const written = {
    document,
    sourceData: month.data,
    citations: serializeReflectionCitations(citations),
    promptVersion: SYNTHESIS_PROMPT_VERSION,
    model: MODEL_FOR.chapters,
  }
  return upsertSynthesis(userId, period, written, begun)
}
