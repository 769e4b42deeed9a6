import type { Completion } from '../completions.ts'
import { type ChatBody, messageText } from '../kinds.ts'
import { findMomentName } from '../reading/moment-names.ts'
import { capitalize, splitIntoSentences, truncateAtWord } from '../reading/text.ts'

const lastWords = ({ messages }: ChatBody) => messageText(messages.findLast(({ role }) => role === 'user'))

/**
 * Matches the date before a question. Chats that were started next to an entry begin with its date, and would otherwise
 * all have similar titles.
 */
const DAY_BEFORE_QUESTION = /^[A-Z][a-z]{2} \d{1,2}, \d{4}\s+(?=\S)/

/** Returns a title for a chat, taken from its first question. */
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
  const title = isQuestion ? question.split(/[?？]/)[0] : findMomentName(splitIntoSentences(question)).name
  return { content: capitalize(title ?? '') }
}

const LONGEST_NOTES = 8000
const LONGEST_NOTE = 240

/**
 * Summarizes a chat with one short line per message. New lines are added to the existing summary. If it becomes too
 * long, the oldest lines are removed.
 */
export function answerSummary(body: ChatBody): Completion {
  const [notes = '', turns = ''] = lastWords(body)
    .replace(/^## (?:Existing summary|Turns to summarize)\s*/, '')
    .split(/^## New turns to fold in$/m)
  const isFirst = turns === ''
  const lines = isFirst ? [] : notes.trim().split('\n')
  for (const turn of (isFirst ? notes : turns).split(/^### (?=user$|assistant$)/m)) {
    const [role = '', ...text] = turn.trim().split('\n')
    const said = text.join(' ').replace(/\s+/g, ' ').trim()
    if (said) lines.push(`- ${role}: ${truncateAtWord(said, LONGEST_NOTE)}`)
  }
  while (lines.length > 1 && lines.join('\n').length > LONGEST_NOTES) lines.shift()
  return { content: lines.join('\n').slice(-LONGEST_NOTES) || '–' }
}
