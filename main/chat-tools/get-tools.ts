/** The tools that fetch one record. */

import { parseStoredChapterDocument } from '#shared/chapter-document.ts'
import { getSynthesis, getSynthesisState } from '../db-ops/chapters.ts'
import { getEntryByDate } from '../db-ops/entries.ts'
import { getMomentByIdForRead } from '../db-ops/moments.ts'
import { getThreadById } from '../db-ops/threads.ts'
import { entryByDateArguments, recordArguments, synthesisArguments } from './arguments.ts'
import { chapterDocumentToMarkdown } from './chapter-markdown.ts'
import type { CitationRegistry } from './citation-registry.ts'
import { formatEntryFull, formatMomentFull } from './records.ts'

export function getEntryByDateTool(given: unknown, sources: CitationRegistry): object {
  const { date } = entryByDateArguments.parse(given)
  const entry = getEntryByDate(date)
  if (!entry) return { found: false, date }
  const citation = sources.registerEntry(entry)
  const shown = formatEntryFull(entry)
  sources.addEvidence(citation, 'entry_content', shown.content)
  return { ...shown, citation_key: citation.key }
}

export function getThreadTool(given: unknown, sources: CitationRegistry): object {
  const { id } = recordArguments.parse(given)
  const thread = getThreadById(id)
  if (!thread) return { found: false, id }
  const citation = sources.registerThread(thread)
  const { name, type, summary, updated_at } = thread
  sources.addEvidence(citation, 'thread_summary', summary)
  return { id, name, type, summary, updated_at, citation_key: citation.key }
}

export async function getMomentTool(given: unknown, sources: CitationRegistry): Promise<object> {
  const { id } = recordArguments.parse(given)
  const moment = await getMomentByIdForRead(id)
  if (!moment) return { found: false, id }
  const citation = sources.registerMoment(moment)
  const shown = formatMomentFull(moment)
  sources.addEvidence(citation, 'moment_description', shown.content)
  sources.addEvidence(citation, 'moment_summary', shown.summary)
  return { ...shown, citation_key: citation.key }
}

/** A chapter is read as text and can't be cited: its own sources can. */
export function getSynthesisTool(given: unknown): string | object {
  const { period: kind, key } = synthesisArguments.parse(given)
  const chapter = getSynthesis({ kind, key })
  const state = getSynthesisState({ kind, key })
  // When all moments of a month have been deleted, its last chapter stays stored and still contains them.
  const hasNoMoments = state.kind === 'unavailable' && state.reason === 'no_moments'
  if (!chapter || hasNoMoments) return { error: 'No synthesis found for month' }
  const document = parseStoredChapterDocument(chapter.content, { kind, key })
  return document ? chapterDocumentToMarkdown(document) : { error: 'No structured synthesis found for month' }
}
