import type { DayKey } from '#shared/day-key.ts'
import { writeWords } from '#shared/markdown/write-words.ts'
import { type Completion, createToolCall } from '../completions.ts'
import { type ChatBody, hasTool, messageText } from '../kinds.ts'
import { type AnalyzedText, analyzeText } from '../reading/analyzed-text.ts'
import { daysBefore, findDay, findPeriod, isDateWord, isSeason, type Period } from '../reading/dates.ts'
import { detectLanguage, type Language } from '../reading/language.ts'
import { markdownToText } from '../reading/markdown.ts'
import { describeMoment } from '../reading/moment-descriptions.ts'
import { normalizedWords, splitIntoSentences, stemOf } from '../reading/text.ts'
import { findConcepts, stopWords } from '../words/concepts.ts'
import { languageOfCryForHelp } from '../words/crisis.ts'
import { formatLongDate, phrasesFor } from '../words/phrases.ts'
import { timesOfDay } from '../words/sentence-starts.ts'
import { toolResults } from './tool-results.ts'

/**
 * Answers a user's question by searching the journal and quoting what it finds. Without a language model it can't hold
 * a conversation, and it says so.
 */

const MOST_SHOWN = 3
const CONTEXT = 'Selected journal context (JSON):'
/** Matches the summary of older messages, which the program puts before the question in a long chat. */
const NOTES = /^<conversation_summary>[\s\S]*?<\/conversation_summary>\s*/

/** A moment that was found in the journal, or a source that the user has chosen. */
interface Source {
  citation_key?: string
  name?: string | null
  title?: string | null
  date?: DayKey | null
  summary?: string | null
  content?: string | null
  related_threads?: { name: string | null }[]
}

export function answerReply(body: ChatBody): Completion {
  const { messages } = body
  const asked = messages.findLastIndex(({ role }) => role === 'user')
  const [question = '', chosen] = messageText(messages[asked]).replace(NOTES, '').split(CONTEXT)
  const language = detectLanguage(question)
  const { cannotTalk, foundInChosenSources: fromSources } = phrasesFor(language)
  const cry = languageOfCryForHelp(question)
  if (cry) return { content: phrasesFor(cry).getHelp }
  if (chosen) return { content: answerFrom(JSON.parse(chosen), question, language, fromSources) }

  const today = messageText(messages[0]).match(/\d{4}-\d\d-\d\d/)?.[0] ?? new Date().toISOString().slice(0, 10)
  const subject = contentWords(question).join(' ')
  const query = (subject || question).slice(0, 200)
  const results = toolResults(messages.slice(asked))
  if (results.size > 0) {
    const beyond = hasTool(body, 'find_moments') && beyondFound(results, question)
    if (!beyond) return { content: answerFromJournal(results, question, language) }
    return {
      content: '',
      toolCalls: [createToolCall('find_moments', { query, ...findPeriod(question, today), ...beyond })],
    }
  }

  // "I feel lost today" contains a day, but doesn't ask about it.
  const day = findDay(splitIntoSentences(question).filter(isRequest).join(' '), today)
  if (day && hasTool(body, 'get_entry_by_date'))
    return { content: '', toolCalls: [createToolCall('get_entry_by_date', { date: day })] }
  const period = findPeriod(question, today)
  if (!(subject || period) || !hasTool(body, 'find_moments')) return { content: cannotTalk }
  return { content: '', toolCalls: [createToolCall('find_moments', { query, ...period })] }
}

const isRequest = (sentence: string) =>
  /[?？]\s*$|^(?:what|how|show|tell|remind|sum|read|find|was|wie|zeig|erzähl|erinner|fass|que|qu['’]|comment|montre|raconte|rappelle|résume|告诉|总结)/i.test(
    sentence,
  )

/** Returns the words that say what a question is about. For "How are you?", there are none. */
function contentWords(question: string): string[] {
  const words = normalizedWords(question).filter(
    (word) => !stopWords.has(word) && !timesOfDay.has(word) && !isDateWord(word),
  )
  // Numbers alone don't say what a question is about: "What did I do 3 days ago?"
  return words.some((word) => /\D/.test(word)) ? words : []
}

function answerFromJournal(results: Map<string, unknown[]>, question: string, language: Language): string {
  const phrases = phrasesFor(language)
  const entry = results.get('get_entry_by_date')?.at(-1) as (Source & { found?: boolean }) | undefined
  if (entry) return answerFromDay(entry, language)

  const found = foundMoments(results)
  const words = contentWords(question)
  const { most, speaking } = aboutMost(words, found)
  if (most > 0 || (words.length === 0 && found.length > 0)) {
    // If a later or an earlier moment may still exist, the answer isn't certain. This happens when a reply has used up
    // its searches.
    const isSure = most === words.length && !beyondFound(results, question)
    return answerFrom(
      inAskedOrder(speaking, question),
      question,
      language,
      isSure ? phrases.foundInJournal : phrases.closestMatches,
    )
  }
  const matters = new Set(findConcepts(words).map(({ label }) => label))
  const near = found.filter((moment) =>
    findConcepts(normalizedWords(textOfMoment(moment))).some(({ label }) => matters.has(label)),
  )
  if (near.length > 0) return answerFrom(near, question, language, phrases.closestMatches)
  // The rules can't search by season: "What did I do last summer?"
  if (words.length > 0 && words.every(isSeason)) return phrases.cannotTalk
  return `${phrases.nothingFound}\n\n${phrases.cannotTalk}`
}

interface Search {
  moments?: Source[]
  coverage?: { has_more: boolean }
}

const searchesIn = (results: Map<string, unknown[]>) => (results.get('find_moments') ?? []) as Search[]
const foundMoments = (results: Map<string, unknown[]>) => searchesIn(results).flatMap(({ moments = [] }) => moments)

/**
 * Returns the moments that contain the most of these words. A question about running with Lena isn't about every day
 * with Lena.
 */
function aboutMost(words: string[], found: Source[]) {
  const rated = found.map((moment) => ({ moment, named: countNamed(words, analyzeText(textOfMoment(moment))) }))
  const most = Math.max(0, ...rated.map(({ named }) => named))
  return { most, speaking: rated.filter(({ named }) => named === most).map(({ moment }) => moment) }
}

/**
 * Returns the period that has to be searched next to answer a question about the first or the last time, or null if the
 * search is complete. A search returns the best matches, and there may be later or earlier ones.
 */
function beyondFound(results: Map<string, unknown[]>, question: string): Partial<Period> | null {
  const { most, speaking } = aboutMost(contentWords(question), foundMoments(results))
  const [furthest] = inAskedOrder(speaking, question)
  const { moments = [], coverage } = searchesIn(results).at(-1) ?? {}
  const isDone = !coverage?.has_more || !moments.some((moment) => speaking.includes(moment))
  if (most === 0 || !furthest?.date || isDone) return null
  if (LAST.test(question)) return { from: daysBefore(furthest.date, -1) }
  return FIRST.test(question) ? { to: daysBefore(furthest.date, 1) } : null
}

const textOfMoment = ({ name, summary, related_threads = [] }: Source) =>
  [name, summary, ...related_threads.map((thread) => thread.name)].filter(Boolean).join('\n')

/** Counts the words that a text contains. Another word for the same topic counts, too: "ran" for "run". */
const countNamed = (words: string[], passage: AnalyzedText) =>
  words.filter((word) => {
    const { pursuits } = analyzeText(word)
    return passage.stems.has(stemOf(word)) || [...pursuits].some((pursuit) => passage.pursuits.has(pursuit))
  }).length

const LAST = /\b(?:last|latest|zuletzt|letzte\w*|dernière?)\b|上次|最后/i
const FIRST = /\b(?:first|zuerst|erste\w*|première?)\b|第一次/i

/**
 * Sorts moments for a question: the newest first for "When did I last …", and the oldest first for "When did I first
 * …". For other questions, keeps the order of the search results.
 */
function inAskedOrder(moments: Source[], question: string): Source[] {
  const byDate = moments.toSorted((a, b) => (a.date ?? '').localeCompare(b.date ?? ''))
  if (LAST.test(question)) return byDate.reverse()
  return FIRST.test(question) ? byDate : moments
}

function answerFrom(sources: Source[], question: string, language: Language, opening: string): string {
  const points = sources.slice(0, MOST_SHOWN).map((source) => {
    // Escape the date. Otherwise "12. Oktober" at the beginning of a line would become the item of a numbered list.
    const date = source.date ? writeWords(`${formatLongDate(source.date.slice(0, 10), language)}, `) : ''
    const label = (
      source.name ||
      source.title ||
      (source.date ? formatLongDate(source.date.slice(0, 10), language) : '…')
    ).replace(/[[\]]/g, '')
    const cited = source.citation_key ? `[${label}](citation:${source.citation_key})` : label
    const isDated = source.name || source.title
    return `- ${isDated ? date : ''}${cited}: ${writeWords(source.summary || passageFor(question, source.content ?? ''), 'heading')}`
  })
  return `${opening}\n\n${points.join('\n')}`
}

/** Returns up to two sentences that contain words of the question, or a summary if there are none. */
function passageFor(question: string, content: string): string {
  const words = new Set(contentWords(question).map(stemOf))
  const sentences = splitIntoSentences(markdownToText(content).replace(/\s+/g, ' '))
  const fitting = sentences.filter((sentence) => normalizedWords(sentence).some((word) => words.has(stemOf(word))))
  return fitting.length > 0 ? fitting.slice(0, 2).join(' ') : describeMoment(content).summary
}

/** Answers a question about a single day with a summary of each paragraph. */
function answerFromDay(entry: Source & { found?: boolean }, language: Language): string {
  const { noEntry, wroteOnDay: wrote } = phrasesFor(language)
  const date = formatLongDate(entry.date ?? '', language)
  const paragraphs = (entry.content ?? '').split(/\n\s*\n/).filter((paragraph) => markdownToText(paragraph))
  if (entry.found === false || paragraphs.length === 0) return noEntry(date)
  const points = paragraphs.map((paragraph) => `- ${writeWords(describeMoment(paragraph).summary, 'heading')}`)
  return `${wrote(`[${date}](citation:${entry.citation_key})`)}\n\n${points.join('\n')}`
}
