import type { ChatToolCall } from '#services/ai/chat-types.ts'
import type { DayKey } from '#shared/day-key.ts'
import { inlineToMarkdown } from '#shared/markdown/inline-to-markdown.ts'
import { type Completion, createToolCall } from '../completions.ts'
import { type AnalyzedText, analyzeText } from '../reading/analyzed-text.ts'
import { daysBefore, findDay, findPeriod, isDateWord, isSeason, type Period } from '../reading/dates.ts'
import { detectLanguage, type Language } from '../reading/language.ts'
import { markdownToText } from '../reading/markdown.ts'
import { describeMoment } from '../reading/moment-descriptions.ts'
import { normalizedWords, splitIntoSentences, stemOf } from '../reading/text.ts'
import { type ChatBody, hasTool, messageText } from '../requests.ts'
import { findConcepts, stopWords } from '../words/concepts.ts'
import { languageOfCryForHelp } from '../words/crisis.ts'
import { formatLongDate, phrasesFor } from '../words/phrases.ts'
import { timesOfDay } from '../words/sentence-starts.ts'
import { type ToolResults, toolResults } from './tool-results.ts'

/**
 * Answers a user's question by searching the journal and quoting what it finds. Without a language model it can't hold
 * a conversation, and it says so.
 */

const MAX_SOURCES_SHOWN = 3
const CHOSEN_SOURCES_HEADING = 'Selected journal context (JSON):'
/** Matches the summary of older messages, which the program puts before the question in a long chat. */
const CONVERSATION_SUMMARY = /^<conversation_summary>[\s\S]*?<\/conversation_summary>\s*/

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
  const questionIndex = messages.findLastIndex(({ role }) => role === 'user')
  const questionMessage = messageText(messages[questionIndex]).replace(CONVERSATION_SUMMARY, '')
  const [question = '', chosenSources] = questionMessage.split(CHOSEN_SOURCES_HEADING)
  const cryLanguage = languageOfCryForHelp(question)
  if (cryLanguage) return { content: phrasesFor(cryLanguage).getHelp }
  const language = detectLanguage(question)
  const { cannotTalk, foundInChosenSources } = phrasesFor(language)
  if (chosenSources) {
    return { content: formatSourceList(JSON.parse(chosenSources), question, language, foundInChosenSources) }
  }

  const [today] = messageText(messages[0]).match(/\d{4}-\d\d-\d\d/) ?? [new Date().toISOString().slice(0, 10)]
  const results = toolResults(messages.slice(questionIndex))
  const isFirstSearch = results.size === 0
  const search = isFirstSearch ? planFirstSearch(body, question, today) : planNextSearch(body, results, question, today)
  if (search) return { content: '', toolCalls: [search] }
  return { content: isFirstSearch ? cannotTalk : answerFromJournal(results, question, language) }
}

/** Returns null if the question isn't about the journal. */
function planFirstSearch(body: ChatBody, question: string, today: DayKey): ChatToolCall | null {
  // Look for a day only in questions and requests, and not in sentences such as "I feel lost today".
  const day = findDay(splitIntoSentences(question).filter(isRequest).join(' '), today)
  if (day && hasTool(body, 'get_entry_by_date')) return createToolCall('get_entry_by_date', { date: day })
  const period = findPeriod(question, today)
  const isAboutJournal = period !== null || findSubjectWords(question).length > 0
  return isAboutJournal && hasTool(body, 'find_moments') ? createMomentSearchCall(question, period) : null
}

/** Returns null if the results are enough for an answer. */
function planNextSearch(body: ChatBody, results: ToolResults, question: string, today: DayKey): ChatToolCall | null {
  const periodToSearch = hasTool(body, 'find_moments') ? findPeriodToSearchNext(results, question) : null
  if (!periodToSearch) return null
  const periodOfQuestion = findPeriod(question, today)
  return createMomentSearchCall(question, { ...periodOfQuestion, ...periodToSearch })
}

function createMomentSearchCall(question: string, period: Partial<Period> | null): ChatToolCall {
  const query = findSubjectWords(question).join(' ') || question
  return createToolCall('find_moments', { query: query.slice(0, 200), ...period })
}

const REQUEST =
  /[?？]\s*$|^(?:what|how|show|tell|remind|sum|read|find|was|wie|zeig|erzähl|erinner|fass|que|qu['’]|comment|montre|raconte|rappelle|résume|告诉|总结)/i

const isRequest = (sentence: string) => REQUEST.test(sentence)

/** Returns the words that say what a question is about. For "How are you?", there are none. */
function findSubjectWords(question: string): string[] {
  const words = normalizedWords(question).filter(
    (word) => !stopWords.has(word) && !timesOfDay.has(word) && !isDateWord(word),
  )
  // "What did I do 3 days ago?" contains a number, but no subject.
  const hasOnlyNumbers = words.every((word) => /^\d+$/.test(word))
  return hasOnlyNumbers ? [] : words
}

function answerFromJournal(results: ToolResults, question: string, language: Language): string {
  const entry = results.get('get_entry_by_date')?.at(-1) as EntryResult | undefined
  if (entry) return summarizeEntry(entry, language)

  const phrases = phrasesFor(language)
  const found = foundMoments(results)
  const words = findSubjectWords(question)
  const { matchedWords, moments } = findBestMatches(words, found)
  const hasMatches = matchedWords > 0 || (words.length === 0 && found.length > 0)
  if (hasMatches) {
    // The answer isn't certain if a part of the journal still has to be searched. This happens when a reply has reached
    // its maximum number of searches.
    const isCertain = matchedWords === words.length && !findPeriodToSearchNext(results, question)
    const opening = isCertain ? phrases.foundInJournal : phrases.closestMatches
    return formatSourceList(sortForQuestion(moments, question), question, language, opening)
  }
  const related = findRelatedMoments(words, found)
  if (related.length > 0) return formatSourceList(related, question, language, phrases.closestMatches)
  // The service can't search by season. So don't claim that nothing was found for "What did I do last summer?".
  const asksForSeason = words.length > 0 && words.every(isSeason)
  return asksForSeason ? phrases.cannotTalk : `${phrases.nothingFound}\n\n${phrases.cannotTalk}`
}

/** Returns the moments that share a concept with the words: "dentist" also finds a moment about a doctor. */
function findRelatedMoments(words: string[], moments: Source[]): Source[] {
  const concepts = new Set(findConcepts(words).map(({ label }) => label))
  return moments.filter((moment) =>
    findConcepts(normalizedWords(momentText(moment))).some(({ label }) => concepts.has(label)),
  )
}

interface SearchResult {
  moments?: Source[]
  coverage?: { has_more: boolean }
}

const searchResults = (results: ToolResults) => (results.get('find_moments') ?? []) as SearchResult[]
const foundMoments = (results: ToolResults) => searchResults(results).flatMap(({ moments = [] }) => moments)

/**
 * Returns the moments that contain the most of these words, and how many they contain. So a question about running with
 * Lena finds the runs with her, and not every day with her.
 */
function findBestMatches(words: string[], moments: Source[]): { matchedWords: number; moments: Source[] } {
  const counts = moments.map((moment) => countMatches(words, analyzeText(momentText(moment))))
  const highest = Math.max(0, ...counts)
  return { matchedWords: highest, moments: moments.filter((_moment, index) => counts[index] === highest) }
}

/**
 * Returns the period that still has to be searched to answer "When did I first …?" or "When did I last …?", or null if
 * there is none. A search returns only the best matches, so it may have missed an earlier or later moment.
 */
function findPeriodToSearchNext(results: ToolResults, question: string): Partial<Period> | null {
  const best = findBestMatches(findSubjectWords(question), foundMoments(results))
  const [furthest] = sortForQuestion(best.moments, question)
  if (best.matchedWords === 0 || !furthest?.date) return null
  if (!mayFindBetterMatches(searchResults(results).at(-1), best.moments)) return null

  const dayAfter = daysBefore(furthest.date, -1)
  const dayBefore = daysBefore(furthest.date, 1)
  if (ASKS_FOR_LAST.test(question)) return { from: dayAfter }
  return ASKS_FOR_FIRST.test(question) ? { to: dayBefore } : null
}

/**
 * Returns whether another search may find better matches. This is the case if the last search has found at least one of
 * the best matches so far, but hasn't returned all of its results.
 */
function mayFindBetterMatches(lastSearch: SearchResult | undefined, bestMatches: Source[]): boolean {
  const hasFoundBestMatch = lastSearch?.moments?.some((moment) => bestMatches.includes(moment)) ?? false
  const hasMoreResults = lastSearch?.coverage?.has_more ?? false
  return hasFoundBestMatch && hasMoreResults
}

const momentText = ({ name, summary, related_threads = [] }: Source) =>
  [name, summary, ...related_threads.map((thread) => thread.name)].filter(Boolean).join('\n')

/** Counts how many of the given words occur in a text. Another word for the same topic counts, too: "ran" for "run". */
function countMatches(words: string[], text: AnalyzedText): number {
  const matches = words.filter((word) => {
    const { topics } = analyzeText(word)
    return text.stems.has(stemOf(word)) || [...topics].some((topic) => text.topics.has(topic))
  })
  return matches.length
}

const ASKS_FOR_LAST = /\b(?:last|latest|zuletzt|letzte\w*|dernière?)\b|上次|最后/i
const ASKS_FOR_FIRST = /\b(?:first|zuerst|erste\w*|première?)\b|第一次/i

/**
 * Sorts moments for a question: the newest first for "When did I last …", and the oldest first for "When did I first
 * …". For other questions, keeps the order of the search results.
 */
function sortForQuestion(moments: Source[], question: string): Source[] {
  const oldestFirst = moments.toSorted((a, b) => (a.date ?? '').localeCompare(b.date ?? ''))
  if (ASKS_FOR_LAST.test(question)) return oldestFirst.reverse()
  return ASKS_FOR_FIRST.test(question) ? oldestFirst : moments
}

/** Returns a list of the first sources, each with a link and a summary. */
function formatSourceList(sources: Source[], question: string, language: Language, opening: string): string {
  const items = sources.slice(0, MAX_SOURCES_SHOWN).map((source) => formatSource(source, question, language))
  return `${opening}\n\n${items.join('\n')}`
}

function formatSource(source: Source, question: string, language: Language): string {
  const date = source.date ? formatLongDate(source.date.slice(0, 10), language) : ''
  const name = source.name || source.title
  const link = formatSourceLink(source, name || date || '…')
  // Escape the date. Otherwise "12. Oktober" at the beginning of a line would become the item of a numbered list.
  const dateBeforeName = name && date ? inlineToMarkdown(`${date}, `) : ''
  const summary = source.summary || findPassage(question, source.content ?? '')
  return `- ${dateBeforeName}${link}: ${inlineToMarkdown(summary, 'heading')}`
}

/** Returns a text as a link to a source, or without a link if the source has no citation key. */
function formatSourceLink({ citation_key }: Source, text: string): string {
  const label = text.replace(/[[\]]/g, '')
  return citation_key ? `[${label}](citation:${citation_key})` : label
}

/** Returns up to two sentences that contain words of the question, or a summary if there are none. */
function findPassage(question: string, content: string): string {
  const questionStems = new Set(findSubjectWords(question).map(stemOf))
  const sentences = splitIntoSentences(markdownToText(content).replace(/\s+/g, ' '))
  const matches = sentences.filter((sentence) =>
    normalizedWords(sentence).some((word) => questionStems.has(stemOf(word))),
  )
  return matches.length > 0 ? matches.slice(0, 2).join(' ') : describeMoment(content).summary
}

type EntryResult = Source & { found?: boolean }

/** Answers a question about a single day with a summary of each paragraph. */
function summarizeEntry(entry: EntryResult, language: Language): string {
  const { noEntry, wroteOnDay } = phrasesFor(language)
  const date = formatLongDate(entry.date ?? '', language)
  const paragraphs = (entry.content ?? '').split(/\n\s*\n/).filter((paragraph) => markdownToText(paragraph))
  if (entry.found === false || paragraphs.length === 0) return noEntry(date)
  const items = paragraphs.map((paragraph) => `- ${inlineToMarkdown(describeMoment(paragraph).summary, 'heading')}`)
  return `${wroteOnDay(`[${date}](citation:${entry.citation_key})`)}\n\n${items.join('\n')}`
}
