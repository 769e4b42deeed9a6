import type { DayKey } from '#shared/day-key.ts'
import { writeWords } from '#shared/markdown/write-words.ts'
import { type Completion, callTool } from '../completions.ts'
import { type ChatBody, hasTool, textOf } from '../kinds.ts'
import { dayIn, daysBefore, isNameOfTime, isSeason, type Period, periodIn } from '../reading/dates.ts'
import { type Language, languageOf } from '../reading/language.ts'
import { plainText } from '../reading/markdown.ts'
import { type Passage, read } from '../reading/passage.ts'
import { describe } from '../reading/telling.ts'
import { sentencesOf, stemOf, wordsOf } from '../reading/text.ts'
import { cryForHelpIn } from '../words/crisis.ts'
import { meaningsIn, silentWords } from '../words/meanings.ts'
import { longDate, phrasesFor } from '../words/phrases.ts'
import { timesOfDay } from '../words/turns.ts'
import { toolResults } from './tool-results.ts'

/** Finds what somebody asks about in their journal, and says where it stands. It can't talk, and doesn't pretend to. */

const MOST_SHOWN = 3
const CONTEXT = 'Selected journal context (JSON):'
/** Of a long chat, the older turns stand in front of the newer ones as notes. */
const NOTES = /^<conversation_summary>[\s\S]*?<\/conversation_summary>\s*/

/** A moment that the journal's search found, or a source that the user chose. */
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
  const [question = '', chosen] = textOf(messages[asked]).replace(NOTES, '').split(CONTEXT)
  const language = languageOf(question)
  const { cannotTalk, fromSources } = phrasesFor(language)
  const cry = cryForHelpIn(question)
  if (cry) return { content: phrasesFor(cry).getHelp }
  if (chosen) return { content: answerFrom(JSON.parse(chosen), question, language, fromSources) }

  const today = textOf(messages[0]).match(/\d{4}-\d\d-\d\d/)?.[0] ?? new Date().toISOString().slice(0, 10)
  const subject = contentWords(question).join(' ')
  const query = (subject || question).slice(0, 200)
  const results = toolResults(messages.slice(asked))
  if (results.size > 0) {
    const beyond = hasTool(body, 'find_moments') && beyondFound(results, question)
    if (!beyond) return { content: answerFromJournal(results, question, language) }
    return { content: '', toolCalls: [callTool('find_moments', { query, ...periodIn(question, today), ...beyond })] }
  }

  // "I feel lost today" asks for no day.
  const day = dayIn(sentencesOf(question).filter(isRequest).join(' '), today)
  if (day && hasTool(body, 'get_entry_by_date'))
    return { content: '', toolCalls: [callTool('get_entry_by_date', { date: day })] }
  const period = periodIn(question, today)
  if (!(subject || period) || !hasTool(body, 'find_moments')) return { content: cannotTalk }
  return { content: '', toolCalls: [callTool('find_moments', { query, ...period })] }
}

const isRequest = (sentence: string) =>
  /[?？]\s*$|^(?:what|how|show|tell|remind|sum|read|find|was|wie|zeig|erzähl|erinner|fass|que|qu['’]|comment|montre|raconte|rappelle|résume|告诉|总结)/i.test(
    sentence,
  )

/** The words that say what a question is about; none are left of "How are you?". */
function contentWords(question: string): string[] {
  const words = wordsOf(question).filter(
    (word) => !silentWords.has(word) && !timesOfDay.has(word) && !isNameOfTime(word),
  )
  // "When did I run 10 km?", but "What did I do 3 days ago?"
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
    // Where each day says the same, the look-ups that a reply may have don't lead back to the first.
    const isSure = most === words.length && !beyondFound(results, question)
    return answerFrom(inAskedOrder(speaking, question), question, language, isSure ? phrases.found : phrases.closest)
  }
  const matters = new Set(meaningsIn(words).map(({ label }) => label))
  const near = found.filter((moment) =>
    meaningsIn(wordsOf(textOfMoment(moment))).some(({ label }) => matters.has(label)),
  )
  if (near.length > 0) return answerFrom(near, question, language, phrases.closest)
  // "What did I do last summer?"
  if (words.length > 0 && words.every(isSeason)) return phrases.cannotTalk
  return `${phrases.nothing}\n\n${phrases.cannotTalk}`
}

interface Search {
  moments?: Source[]
  coverage?: { has_more: boolean }
}

const searchesIn = (results: Map<string, unknown[]>) => (results.get('find_moments') ?? []) as Search[]
const foundMoments = (results: Map<string, unknown[]>) => searchesIn(results).flatMap(({ moments = [] }) => moments)

/** "Running with Lena" is not about every day with Lena. */
function aboutMost(words: string[], found: Source[]) {
  const rated = found.map((moment) => ({ moment, named: countNamed(words, read(textOfMoment(moment))) }))
  const most = Math.max(0, ...rated.map(({ named }) => named))
  return { most, speaking: rated.filter(({ named }) => named === most).map(({ moment }) => moment) }
}

/** A search brings the best, which need not be the last. So it is asked for what is later, until there is nothing. */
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

/** How many of these words a text has, by itself or by another word for the same: "ran" is a run. */
const countNamed = (words: string[], passage: Passage) =>
  words.filter((word) => {
    const { pursuits } = read(word)
    return passage.stems.has(stemOf(word)) || [...pursuits].some((pursuit) => passage.pursuits.has(pursuit))
  }).length

const LAST = /\b(?:last|latest|zuletzt|letzte\w*|dernière?)\b|上次|最后/i
const FIRST = /\b(?:first|zuerst|erste\w*|première?)\b|第一次/i

/** "When did I last …" wants the newest, "When did I first …" the oldest; else the search knows best. */
function inAskedOrder(moments: Source[], question: string): Source[] {
  const byDate = moments.toSorted((a, b) => (a.date ?? '').localeCompare(b.date ?? ''))
  if (LAST.test(question)) return byDate.reverse()
  return FIRST.test(question) ? byDate : moments
}

function answerFrom(sources: Source[], question: string, language: Language, opening: string): string {
  const points = sources.slice(0, MOST_SHOWN).map((source) => {
    // At the beginning of a line, "12. Oktober" would be the twelfth item of a list.
    const date = source.date ? writeWords(`${longDate(source.date.slice(0, 10), language)}, `) : ''
    const label = (
      source.name ||
      source.title ||
      (source.date ? longDate(source.date.slice(0, 10), language) : '…')
    ).replace(/[[\]]/g, '')
    const cited = source.citation_key ? `[${label}](citation:${source.citation_key})` : label
    const isDated = source.name || source.title
    return `- ${isDated ? date : ''}${cited}: ${writeWords(source.summary || passageFor(question, source.content ?? ''), 'heading')}`
  })
  return `${opening}\n\n${points.join('\n')}`
}

/** The sentences that the question is about, else how the text begins. */
function passageFor(question: string, content: string): string {
  const words = new Set(contentWords(question).map(stemOf))
  const sentences = sentencesOf(plainText(content).replace(/\s+/g, ' '))
  const fitting = sentences.filter((sentence) => wordsOf(sentence).some((word) => words.has(stemOf(word))))
  return fitting.length > 0 ? fitting.slice(0, 2).join(' ') : describe(content).summary
}

/** A whole day is told paragraph by paragraph. */
function answerFromDay(entry: Source & { found?: boolean }, language: Language): string {
  const { noEntry, wrote } = phrasesFor(language)
  const date = longDate(entry.date ?? '', language)
  const paragraphs = (entry.content ?? '').split(/\n\s*\n/).filter((paragraph) => plainText(paragraph))
  if (entry.found === false || paragraphs.length === 0) return noEntry(date)
  const points = paragraphs.map((paragraph) => `- ${writeWords(describe(paragraph).summary, 'heading')}`)
  return `${wrote(`[${date}](citation:${entry.citation_key})`)}\n\n${points.join('\n')}`
}
