import { detectLanguage } from '../reading/language.ts'
import { markdownToText } from '../reading/markdown.ts'
import { toSecondPerson } from '../reading/moment-descriptions.ts'
import { findPeople } from '../reading/people.ts'
import { capitalize, truncateAtWord } from '../reading/text.ts'
import { sentencesAbout, type Thread } from '../reading/thread-mentions.ts'
import { type ChatBody, firstUserText } from '../requests.ts'
import { phrasesFor } from '../words/phrases.ts'

/**
 * Writes a short profile of each thread: who or what it is, since when it is in the journal, and what happened last.
 */

interface ThreadUpdate {
  thread_key: string
  thread: ProfiledThread
  new_moments: NewMoment[]
}

interface ProfiledThread {
  name: string
  type: string
  current_summary: string
}

interface NewMoment {
  name: string | null
  summary: string | null
  date: string
  content: string | null
}

const MAX_MOMENT_LINES = 3
/**
 * Maximum length of a line in bytes. The first line of a profile is shorter, so its four lines have less than 500 bytes
 * in total. A token has at least one byte, so a profile never exceeds the limit of 500 tokens.
 */
const MAX_LINE_BYTES = 130
const MAX_FIRST_LINE_BYTES = MAX_LINE_BYTES - 25

export function answerThreadUpdate(body: ChatBody) {
  const text = firstUserText(body)
  const updates: ThreadUpdate[] = JSON.parse(text.slice(text.indexOf('\n')))
  const decisions = updates.map(({ thread_key, thread, new_moments }) =>
    needsNewProfile(thread, new_moments)
      ? { thread_key, decision: 'replace', summary: writeProfile(thread, new_moments) }
      : { thread_key, decision: 'keep', summary: null },
  )
  return { decisions }
}

/** Matches a line about a moment in a thread's profile, such as "2026-03-01: First piano lesson". */
const MOMENT_LINE = /^\d{4}-\d\d-\d\d: .+$/gm

function needsNewProfile({ current_summary }: ProfiledThread, newMoments: NewMoment[]): boolean {
  const profile = current_summary.trim()
  if (!profile) return true
  const wasWrittenByThisService = profile.match(MOMENT_LINE) !== null
  // Keep a profile that a model or the user has written, because it says more than this service could write.
  if (!wasWrittenByThisService) return false
  const lastDate = newMoments.at(-1)?.date
  return lastDate !== undefined && !profile.includes(lastDate)
}

function writeProfile(thread: ProfiledThread, newMoments: NewMoment[]): string {
  const oldLines = thread.current_summary.match(MOMENT_LINE) ?? []
  const newLines = newMoments.map((moment) => writeMomentLine(thread, moment))
  const momentLines = [...oldLines, ...newLines]
    .sort((a, b) => dateOfLine(a).localeCompare(dateOfLine(b)))
    .filter((line, index, lines) => line !== lines[index - 1])
  const firstLine = chooseFirstProfileLine(thread, newMoments, dateOfLine(momentLines[0]))
  return [truncateToBytes(firstLine, MAX_FIRST_LINE_BYTES), ...momentLines.slice(-MAX_MOMENT_LINES)].join('\n')
}

const dateOfLine = (momentLine = '') => momentLine.slice(0, 10)

/**
 * Returns the first line of a thread's profile, such as "Ana is your sister, in this journal since 2027-01-04." Keeps
 * the current first line unless the new moments say how a person is related to the writer.
 */
function chooseFirstProfileLine(
  { name, type, current_summary }: ProfiledThread,
  newMoments: NewMoment[],
  since: string,
) {
  const text = newMoments.map(({ content, summary }) => content || summary).join('\n')
  const relation = findRelationToWriter(name, text)
  const [currentLine] = current_summary.split('\n', 1)
  if (currentLine && !relation) return currentLine
  const { threadProfile, threadTypes, yourRelation } = phrasesFor(detectLanguage(text))
  const description = relation ? yourRelation(relation) : (threadTypes[type] ?? '')
  return threadProfile(capitalize(name), description, since)
}

/** Returns "sister" for "Ana" if the text contains "my sister Ana". */
function findRelationToWriter(name: string, text: string): string | undefined {
  const [firstName] = name.split(' ')
  const person = findPeople(text).find((candidate) => candidate.name.split(' ')[0] === firstName)
  return person?.relation
}

/** Returns a line with the date of a moment and its sentences about the thread. */
function writeMomentLine({ name, type }: Thread, moment: NewMoment): string {
  const { date, content, summary } = moment
  if (!content) return truncateToBytes(`${date}: ${summary || moment.name}`, MAX_LINE_BYTES)
  const sentences = sentencesAbout({ name, type }, markdownToText(content)).replace(/\s+/g, ' ')
  return truncateToBytes(`${date}: ${toSecondPerson(sentences)}`, MAX_LINE_BYTES)
}

function truncateToBytes(text: string, maxBytes: number): string {
  let length = maxBytes
  while (Buffer.byteLength(truncateAtWord(text, length)) > maxBytes) length--
  return truncateAtWord(text, length)
}
