/** The tools with which the AI reads a single record of the journal. */

import { parseStoredChapterDocument } from '#shared/chapter-document.ts'
import { getSynthesis, getSynthesisState } from '../db-ops/chapters.ts'
import { getEntryByDate } from '../db-ops/entries.ts'
import { getMomentByIdForRead } from '../db-ops/moments.ts'
import { getThreadById } from '../db-ops/threads.ts'
import { entryByDateArguments, recordArguments, synthesisArguments } from './arguments.ts'
import { chapterDocumentToMarkdown } from './chapter-markdown.ts'
import type { CitationRegistry } from './citation-registry.ts'
import { formatEntryFull, formatMomentFull } from './records.ts'

export function getEntryByDateTool(rawArguments: unknown, sources: CitationRegistry): object {
  const { date } = entryByDateArguments.parse(rawArguments)
  const entry = getEntryByDate(date)
  if (!entry) return { found: false, date }
  const citation = sources.registerEntry(entry)
  const formatted = formatEntryFull(entry)
  sources.addEvidence(citation, 'entry_content', formatted.content)
  return { ...formatted, citation_key: citation.key }
}

export function getThreadTool(rawArguments: unknown, sources: CitationRegistry): object {
  const { id } = recordArguments.parse(rawArguments)
  const thread = getThreadById(id)
  if (!thread) return { found: false, id }
  const citation = sources.registerThread(thread)
  const { name, type, summary, updated_at } = thread
  sources.addEvidence(citation, 'thread_summary', summary)
  return { id, name, type, summary, updated_at, citation_key: citation.key }
}

export async function getMomentTool(rawArguments: unknown, sources: CitationRegistry): Promise<object> {
  const { id } = recordArguments.parse(rawArguments)
  const moment = await getMomentByIdForRead(id)
  if (!moment) return { found: false, id }
  const citation = sources.registerMoment(moment)
  const formatted = formatMomentFull(moment)
  sources.addEvidence(citation, 'moment_description', formatted.content)
  sources.addEvidence(citation, 'moment_summary', formatted.summary)
  return { ...formatted, citation_key: citation.key }
}

/**
 * Returns the chapter of a month as Markdown. The model gets no key for citing the chapter, because it should cite the
 * moments from which the chapter was written.
 */
export function getSynthesisTool(rawArguments: unknown): string | object {
  const { period: kind, key } = synthesisArguments.parse(rawArguments)
  const chapter = getSynthesis({ kind, key })
  const state = getSynthesisState({ kind, key })
  // The chapter of a month stays stored after all its moments were deleted. Don't show that old text to the model.
  const hasNoMoments = state.kind === 'unavailable' && state.reason === 'no_moments'
  if (!chapter || hasNoMoments) return { error: 'No synthesis found for month' }
  const document = parseStoredChapterDocument(chapter.content, { kind, key })
  return document ? chapterDocumentToMarkdown(document) : { error: 'No structured synthesis found for month' }
}
