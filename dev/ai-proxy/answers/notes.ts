import type { Completion } from '../completions.ts'
import { type ChatBody, textOf } from '../kinds.ts'
import { nameOf } from '../reading/naming.ts'
import { capitalized, cutAtWord, sentencesOf } from '../reading/text.ts'

const lastWords = ({ messages }: ChatBody) => textOf(messages.findLast(({ role }) => role === 'user'))

/** The chats beside a day begin with it, and would all be called alike. */
const DAY_BEFORE_QUESTION = /^[A-Z][a-z]{2} \d{1,2}, \d{4}\s+(?=\S)/

/** A chat is called by what was asked first. */
export function answerTitle(body: ChatBody): Completion {
  const [, asked = ''] = lastWords(body).match(/^User: ([\s\S]*?)(?:\n\nAssistant: |$)/) ?? []
  const question = asked
    .trim()
    .replace(DAY_BEFORE_QUESTION, '')
    .replace(
      /^(?:(?:please|can you|could you|tell me(?: about)?|show me|do you (?:know|remember)|what do you know about|bitte|kannst du|erzähl mir|peux-tu|请|告诉我) ?)+/i,
      '',
    )
  const isQuestion = /^[^.!]{0,70}[?？]/.test(question)
  const title = isQuestion ? question.split(/[?？]/)[0] : nameOf(sentencesOf(question)).name
  return { content: capitalized(title ?? '') }
}

const LONGEST_NOTES = 8000
const LONGEST_NOTE = 240

/** The notes so far, and one for each turn since. When they grow too long, the oldest go. */
export function answerSummary(body: ChatBody): Completion {
  const [notes = '', turns = ''] = lastWords(body)
    .replace(/^## (?:Existing summary|Turns to summarize)\s*/, '')
    .split(/^## New turns to fold in$/m)
  const isFirst = turns === ''
  const lines = isFirst ? [] : notes.trim().split('\n')
  for (const turn of (isFirst ? notes : turns).split(/^### (?=user$|assistant$)/m)) {
    const [role = '', ...text] = turn.trim().split('\n')
    const said = text.join(' ').replace(/\s+/g, ' ').trim()
    if (said) lines.push(`- ${role}: ${cutAtWord(said, LONGEST_NOTE)}`)
  }
  while (lines.length > 1 && lines.join('\n').length > LONGEST_NOTES) lines.shift()
  return { content: lines.join('\n').slice(-LONGEST_NOTES) || '–' }
}
