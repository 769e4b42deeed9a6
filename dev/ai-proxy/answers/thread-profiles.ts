import type { ChatBody } from '../kinds.ts'
import { textOf } from '../kinds.ts'
import { languageOf } from '../reading/language.ts'
import { plainText } from '../reading/markdown.ts'
import { peopleIn } from '../reading/people.ts'
import { toWriter } from '../reading/telling.ts'
import { capitalized, cutAtWord } from '../reading/text.ts'
import { sentencesAbout, type Thread } from '../reading/threads.ts'
import { phrasesFor } from '../words/phrases.ts'

/** Keeps a few lines on each thread: who or what it is, since when, and what happened last. */

interface ThreadWithNews {
  thread_key: string
  thread: { name: string; type: string; current_summary: string }
  new_moments: { name: string | null; summary: string | null; date: string; content: string | null }[]
}

const LATEST = 3
/** A profile may have 500 tokens. No token is shorter than a byte, so this needs no count. */
const BYTES_OF_A_LINE = 130

export function answerThreadUpdate({ messages }: ChatBody) {
  const text = textOf(messages.find(({ role }) => role === 'user'))
  const threads: ThreadWithNews[] = JSON.parse(text.slice(text.indexOf('\n')))
  return {
    decisions: threads.map(({ thread_key, thread, new_moments }) => {
      const known = thread.current_summary.trim()
      const last = new_moments.at(-1)?.date
      // A model or the writer said more than these rules could.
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
  const { profile, kinds, yours } = phrasesFor(languageOf(text))
  const relation = peopleIn(text).find((person) => person.name.split(' ')[0] === name.split(' ')[0])?.relation
  const [known] = current_summary.split('\n', 1)
  const head =
    known && !relation
      ? known
      : profile(capitalized(name), relation ? yours(relation) : (kinds[type] ?? ''), dated[0]?.slice(0, 10) ?? '')
  return [cutToBytes(head, BYTES_OF_A_LINE - 25), ...dated.slice(-LATEST)].join('\n')
}

/** A day's moment may be about much else. */
function lineOf(thread: Thread, { date, content, summary, name }: ThreadWithNews['new_moments'][number]): string {
  const about = content ? toWriter(sentencesAbout(thread, plainText(content)).replace(/\s+/g, ' ')) : summary || name
  return cutToBytes(`${date}: ${about}`, BYTES_OF_A_LINE)
}

function cutToBytes(text: string, most: number): string {
  let letters = most
  while (Buffer.byteLength(cutAtWord(text, letters)) > most) letters--
  return cutAtWord(text, letters)
}
