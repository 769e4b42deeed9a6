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
  /** Whether the text shows that the subject matters for more than one day, as in "my sister Ana" or "piano lesson". */
  isLasting: boolean
  isMentionedIn: (text: AnalyzedText) => boolean
  searchQuery: string
}

const WORKPLACE =
  'library|project|museum|school|university|hospital|company|studio|theatre|exhibition|app|clinic|restaurant'
/** These patterns match "the Linden library", "our Atlas project", "project Atlas" and "my new job at Nordlicht". */
const WORK_PATTERNS = [
  new RegExp(`\\b(?:[Tt]he|[Oo]ur|at) (\\p{Lu}\\p{Ll}+ (?:${WORKPLACE}))\\b`, 'gu'),
  /(?:[Pp]roject|Projekt|projet) (\p{Lu}\p{L}+)/gu,
  /\b(?:[Jj]ob|[Ww]ork|[Ww]orking|[Ii]nternship|[Ii]nterview|[Dd]ay|[Ww]eek|[Ss]hift) at (\p{Lu}[\p{L}&]+)(?!['’])/gu,
]

/** A person, a kind of work or a topic that a new thread could be about. */
type Subject = Pick<ThreadCandidate, 'name' | 'type' | 'isLasting'> & { searchWords: string[] }

export function findThreadCandidates(texts: string[]): ThreadCandidate[] {
  const text = texts.join('\n\n')
  const candidates = new Map<string, ThreadCandidate>()
  for (const subject of [...findPersonSubjects(text), ...findWorkSubjects(text), ...findTopicSubjects(text)]) {
    const key = subject.name.toLowerCase()
    if (!candidates.has(key)) candidates.set(key, toCandidate(subject))
  }
  return [...candidates.values()]
}

const toCandidate = ({ name, type, isLasting, searchWords }: Subject): ThreadCandidate => ({
  name,
  type,
  isLasting,
  isMentionedIn: createMentionTest({ name, type }),
  searchQuery: searchWords.join(' ').slice(0, 200),
})

const findPersonSubjects = (text: string): Subject[] =>
  findPeople(text).map(({ name, relation }) => {
    return { name, type: 'RELATIONSHIP', isLasting: relation !== undefined, searchWords: [name] }
  })

function findWorkSubjects(text: string): Subject[] {
  const names = WORK_PATTERNS.flatMap((pattern) => Array.from(text.matchAll(pattern), ([, name = '']) => name))
  const workNames = names.filter((name) => !isFirstName(name))
  return workNames.map((name) => ({ name, type: 'WORK', isLasting: false, searchWords: [name] }))
}

function findTopicSubjects(text: string): Subject[] {
  const language = detectLanguage(text)
  return Array.from(findTopicMentions(text), ([topic, { isLasting, writtenAs }]) => {
    const { type, words: searchWords } = topic
    const isFamilyMember = type === 'RELATIONSHIP' && language !== 'zh'
    // Name family members as the writer does: "Mom" instead of "Mum".
    if (isFamilyMember) return { name: writtenAs, type, isLasting: false, searchWords }
    return { name: topicName(topic, language), type, isLasting, searchWords }
  })
}

const topicName = ({ names }: Topic, language: Language) => names[language] ?? names.en ?? Object.values(names)[0] ?? ''

interface TopicMention {
  /** Whether a sentence shows that the topic is more than a single event. */
  isLasting: boolean
  /** The first word that mentions the topic. */
  writtenAs: string
}

function findTopicMentions(text: string): Map<Topic, TopicMention> {
  const mentions = new Map<Topic, TopicMention>()
  for (const sentence of splitIntoSentences(text)) {
    const isLasting = findEventTags(sentence).has('lasting')
    for (const { topic, found } of findTopics(normalizedWords(sentence))) {
      const earlier = mentions.get(topic)
      mentions.set(topic, {
        isLasting: isLasting || (earlier?.isLasting ?? false),
        writtenAs: earlier?.writtenAs ?? capitalize(found),
      })
    }
  }
  return mentions
}

type NamedThread = { name: string | null; type: string | null }

/** Returns whether the journal already has a thread about the same person or topic, possibly under another name. */
export const hasThread = ({ name, type }: ThreadCandidate, threads: NamedThread[]) =>
  threads.some((thread) => {
    const threadName = thread.name?.trim().toLowerCase().replace(/\s+/g, ' ')
    if (threadName === name.toLowerCase()) return true
    return thread.type === type && createMentionTest(thread)(analyzeText(name))
  })
