import type { ThreadType } from '#shared/memory-vocabulary.ts'
import { findEventTags } from '../words/event-tags.ts'
import { isFirstName } from '../words/first-names.ts'
import type { Topic } from '../words/topics.ts'
import { type AnalyzedText, analyzeText } from './analyzed-text.ts'
import { detectLanguage, type Language } from './language.ts'
import { findPeople } from './people.ts'
import { capitalize, normalizedWords, splitIntoSentences } from './text.ts'
import { createMentionTest } from './thread-mentions.ts'
import { findTopics } from './topics.ts'

/** A person, a workplace or a topic in the journal that could get a thread of its own. */
export interface ThreadCandidate {
  name: string
  type: ThreadType
  /** Whether the text itself shows that this is more than a single event, as in "my sister Ana" and "piano lesson". */
  isLasting: boolean
  isMentionedIn: (passage: AnalyzedText) => boolean
  /** The words to search the journal for. */
  searchQuery: string
}

/** Match "the Linden library", "our Atlas project", "project Atlas" and "my new job at Nordlicht". */
const WORK_PATTERNS = [
  /\b(?:[Tt]he|[Oo]ur|at) (\p{Lu}\p{Ll}+ (?:library|project|museum|school|university|hospital|company|studio|theatre|exhibition|app|clinic|restaurant))\b/gu,
  /(?:[Pp]roject|Projekt|projet) (\p{Lu}\p{L}+)/gu,
  /\b(?:[Jj]ob|[Ww]ork|[Ww]orking|[Ii]nternship|[Ii]nterview|[Dd]ay|[Ww]eek|[Ss]hift) at (\p{Lu}[\p{L}&]+)(?!['’])/gu,
]

export function findThreadCandidates(texts: string[]): ThreadCandidate[] {
  const whole = texts.join('\n\n')
  const language = detectLanguage(whole)
  const subjects = new Map<string, ThreadCandidate>()
  const meet = (name: string, type: ThreadType, isLasting: boolean, words: string[] = [name]) => {
    const key = name.toLowerCase()
    if (subjects.has(key)) return
    subjects.set(key, {
      name,
      type,
      isLasting,
      isMentionedIn: createMentionTest({ name, type }),
      searchQuery: words.join(' ').slice(0, 200),
    })
  }

  for (const { name, relation } of findPeople(whole)) meet(name, 'RELATIONSHIP', relation !== undefined)
  for (const [, name = ''] of WORK_PATTERNS.flatMap((pattern) => [...whole.matchAll(pattern)])) {
    if (!isFirstName(name)) meet(name, 'WORK', false)
  }
  for (const [pursuit, { isLasting, written }] of findTopicMentions(whole)) {
    const { type, words } = pursuit
    // Name family members as the writer does: "Mom" instead of "Mum".
    const isFamily = type === 'RELATIONSHIP' && language !== 'zh'
    meet(isFamily ? written : topicName(pursuit, language), type, isLasting && !isFamily, words)
  }
  return [...subjects.values()]
}

const topicName = ({ names }: Topic, language: Language) => names[language] ?? names.en ?? Object.values(names)[0] ?? ''

function findTopicMentions(text: string) {
  const found = new Map<Topic, { isLasting: boolean; written: string }>()
  for (const sentence of splitIntoSentences(text)) {
    const isLasting = findEventTags(sentence).has('lasting')
    for (const { topic: pursuit, found: word } of findTopics(normalizedWords(sentence))) {
      const known = found.get(pursuit)
      const written = known?.written ?? capitalize(word)
      found.set(pursuit, { isLasting: isLasting || (known?.isLasting ?? false), written })
    }
  }
  return found
}

/** Returns whether the journal already has a thread about a candidate, possibly under another name. */
export const hasThread = ({ name, type }: ThreadCandidate, threads: { name: string | null; type: string | null }[]) =>
  threads.some((thread) => {
    const isSame = thread.name?.trim().toLowerCase().replace(/\s+/g, ' ') === name.toLowerCase()
    return isSame || (thread.type === type && createMentionTest(thread)(analyzeText(name)))
  })
