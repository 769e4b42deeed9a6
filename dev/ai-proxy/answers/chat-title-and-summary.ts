import type { Completion } from '../completions.ts'
import { findMomentName } from '../reading/moment-names.ts'
import { capitalize, splitIntoSentences, truncateAtWord } from '../reading/text.ts'
import { type ChatBody, lastUserText } from '../requests.ts'

/**
 * Matches a date before a question. A chat that is started beside an entry begins with the date of the entry. This date
 * is left out of the chat's title, because the titles would otherwise look alike.
 */
const DATE_BEFORE_QUESTION = /^[A-Z][a-z]{2} \d{1,2}, \d{4}\s+(?=\S)/
const POLITE_OPENING =
  /^(?:(?:please|can you|could you|tell me(?: about)?|show me|do you (?:know|remember)|what do you know about|bitte|kannst du|erzähl mir|peux-tu|请|告诉我) ?)+/i

/** Returns a title for a chat, taken from its first question. */
export function answerTitle(body: ChatBody): Completion {
  const [, firstMessage = ''] = lastUserText(body).match(/^User: ([\s\S]*?)(?:\n\nAssistant: |$)/) ?? []
  const text = firstMessage.trim().replace(DATE_BEFORE_QUESTION, '').replace(POLITE_OPENING, '')
  const [, question] = text.match(/^([^.!?？]{0,70})[?？]/) ?? []
  return { content: capitalize(question ?? findMomentName(splitIntoSentences(text)).name) }
}

const MAX_SUMMARY_LENGTH = 8000
const MAX_LINE_LENGTH = 240

/**
 * Summarizes a chat with one short line per message. New lines are added to the existing summary. If it becomes too
 * long, the oldest lines are removed.
 */
export function answerSummary(body: ChatBody): Completion {
  const [firstPart = '', newMessages] = lastUserText(body)
    .replace(/^## (?:Existing summary|Turns to summarize)\s*/, '')
    .split(/^## New turns to fold in$/m)
  const lines = newMessages
    ? [...firstPart.trim().split('\n'), ...shortenMessagesToLines(newMessages)]
    : shortenMessagesToLines(firstPart)
  while (lines.length > 1 && lines.join('\n').length > MAX_SUMMARY_LENGTH) lines.shift()
  return { content: lines.join('\n').slice(-MAX_SUMMARY_LENGTH) || '–' }
}

/** Returns a line such as "- user: Where is Ana?" for each message of a transcript. */
function shortenMessagesToLines(transcript: string): string[] {
  const lines: string[] = []
  for (const message of transcript.split(/^### (?=user$|assistant$)/m)) {
    const [role = '', ...textLines] = message.trim().split('\n')
    const text = textLines.join(' ').replace(/\s+/g, ' ').trim()
    if (text) lines.push(`- ${role}: ${truncateAtWord(text, MAX_LINE_LENGTH)}`)
  }
  return lines
}
