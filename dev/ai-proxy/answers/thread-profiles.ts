import type { ChatBody } from '../kinds.ts'
import { messageText } from '../kinds.ts'
import { detectLanguage } from '../reading/language.ts'
import { markdownToText } from '../reading/markdown.ts'
import { toSecondPerson } from '../reading/moment-descriptions.ts'
import { findPeople } from '../reading/people.ts'
import { capitalize, truncateAtWord } from '../reading/text.ts'
import { sentencesAbout, type Thread } from '../reading/thread-mentions.ts'
import { phrasesFor } from '../words/phrases.ts'

/**
 * Writes a short profile of each thread: who or what it is, since when it is in the journal, and what happened last.
 */

interface ThreadWithNews {
  thread_key: string
  thread: { name: string; type: string; current_summary: string }
  new_moments: { name: string | null; summary: string | null; date: string; content: string | null }[]
}

const LATEST = 3
/**
 * Maximum length of a line in bytes. A profile has four lines and may have 500 tokens. A token has at least one byte,
 * so the tokens don't have to be counted.
 */
const BYTES_OF_A_LINE = 130

export function answerThreadUpdate({ messages }: ChatBody) {
  const text = messageText(messages.find(({ role }) => role === 'user'))
  const threads: ThreadWithNews[] = JSON.parse(text.slice(text.indexOf('\n')))
  return {
    decisions: threads.map(({ thread_key, thread, new_moments }) => {
      const known = thread.current_summary.trim()
      const last = new_moments.at(-1)?.date
      // Keep a profile that a model or the user has written, because it says more than these rules could.
      const isForeign = known !== '' && !known.match(DATED_LINE)
      return isForeign || (known !== '' && (!last || known.includes(last)))
        ? { thread_key, decision: 'keep', summary: null }
        : { thread_key, decision: 'replace', summary: profileOf(thread, new_moments) }
    }),
  }
}

const DATED_LINE = /^\d{4}-\d\d-\d\d: .+$/gm

function profileOf({ name, type, current_summary }: ThreadWithNews['thread'], news: ThreadWithNews['new_moments']) {
  const dated = [...(current_summary.match(DATED_LINE) ?? []), ...news.map((moment) => lineOf({ name, type }, moment))]
    .sort((a, b) => a.slice(0, 10).localeCompare(b.slice(0, 10)))
    .filter((line, i, lines) => line !== lines[i - 1])

  const text = news.map(({ content, summary }) => content || summary).join('\n')
  const { threadProfile: profile, threadTypes: kinds, yourRelation: yours } = phrasesFor(detectLanguage(text))
  const relation = findPeople(text).find((person) => person.name.split(' ')[0] === name.split(' ')[0])?.relation
  const [known] = current_summary.split('\n', 1)
  const head =
    known && !relation
      ? known
      : profile(capitalize(name), relation ? yours(relation) : (kinds[type] ?? ''), dated[0]?.slice(0, 10) ?? '')
  return [cutToBytes(head, BYTES_OF_A_LINE - 25), ...dated.slice(-LATEST)].join('\n')
}

/**
 * Returns a line with the date of a moment and what it says about the thread. The moment may also be about other
 * things.
 */
function lineOf(thread: Thread, { date, content, summary, name }: ThreadWithNews['new_moments'][number]): string {
  const about = content
    ? toSecondPerson(sentencesAbout(thread, markdownToText(content)).replace(/\s+/g, ' '))
    : summary || name
  return cutToBytes(`${date}: ${about}`, BYTES_OF_A_LINE)
}

function cutToBytes(text: string, most: number): string {
  let letters = most
  while (Buffer.byteLength(truncateAtWord(text, letters)) > most) letters--
  return truncateAtWord(text, letters)
}
