import { isFirstName } from '../words/first-names.ts'
import { type AnalyzedText, analyzeText } from './analyzed-text.ts'
import { normalizedWords, splitIntoSentences, stemOf } from './text.ts'

export interface Thread {
  name?: string | null
  type?: string | null
}

const IGNORED_WORDS = new Set(
  'mr mrs ms dr prof herr frau mme madame monsieur the my our a an and of for project der die das la le'.split(' '),
)

type MentionTest = (text: AnalyzedText) => boolean

/**
 * Returns a function that tells whether a text mentions this thread. The text may contain the thread's name, or another
 * word for the same topic: "ran" mentions the thread "Running".
 */
export function createMentionTest({ name, type }: Thread): MentionTest {
  const title = name?.trim() ?? ''
  const words = normalizedWords(title).filter((word) => !IGNORED_WORDS.has(word))
  if (words.length === 0) return () => false
  const nameParts = title.split(/\s+/).filter((part) => part.length > 1 && !isIgnoredPart(part))
  // Requests for a chapter (the story of a month) don't contain the threads' types. In this case, the name has to show
  // whether the thread is about a person.
  const isPerson = type ? type === 'RELATIONSHIP' : nameParts.some(isFirstName)
  const mayBeWorkplace = !type || type === 'WORK'
  const topics = [...analyzeText(title).topics]
  const hasTopic = topics.length > 0

  // The text mentions the thread if one of these tests succeeds.
  const tests: MentionTest[] = [(text) => topics.some((topic) => text.topics.has(topic))]
  if (isChinese(title)) tests.push(({ original }) => original.includes(title))
  if (isPerson) {
    tests.push((text) => nameParts.some((part) => mentionsPersonName(text, part)))
    // Search for the full name only if it can't mean anything else. A single word may be an ordinary word ("Will"), and
    // a topic may be part of another phrase ("Mother" in "mother tongue").
    const isUnambiguous = words.length > 1 && !hasTopic
    const fullName = ` ${words.join(' ')} `
    if (isUnambiguous && !isChinese(title)) tests.push(({ spacedWords }) => spacedWords.includes(fullName))
  }
  if (!isPerson && !hasTopic) {
    tests.push(({ stems }) => words.every((word) => stems.has(stemOf(word))))
    if (mayBeWorkplace) tests.push((text) => mentionsPlaceByLastWord(text, words))
  }
  return (text) => tests.some((mentionsThread) => mentionsThread(text))
}

const isChinese = (text: string) => /\p{Script=Han}/u.test(text)
const isIgnoredPart = (namePart: string) => IGNORED_WORDS.has(namePart.replace('.', '').toLowerCase())

/**
 * Returns whether a text contains a person's name. Common first names also match in lower case, and with the "s" of a
 * German genitive ("Annas"). Other names, such as "Will", need their capital letter, because they may also be ordinary
 * words.
 */
function mentionsPersonName({ original, spacedWords }: AnalyzedText, name: string): boolean {
  if (isFirstName(name)) {
    const [word = ''] = normalizedWords(name)
    return spacedWords.includes(` ${word} `) || spacedWords.includes(` ${word}s `)
  }
  const partsBetweenNames = original.split(name)
  return partsBetweenNames.slice(1).some((after, index) => {
    const before = partsBetweenNames[index] ?? ''
    const isWholeWord = !/\p{L}$/u.test(before) && !/^\p{L}/u.test(after)
    return isWholeWord
  })
}

/** Returns whether a text mentions a place by its last word: "the library" for "Linden library". */
const mentionsPlaceByLastWord = ({ spacedWords }: AnalyzedText, nameWords: string[]) =>
  nameWords.length > 1 && spacedWords.includes(` the ${nameWords.at(-1)} `)

/** Caches the sentences of the last text, because `sentencesAbout` is called with the same text for each thread. */
let lastAnalyzed = { text: '', sentences: [] as AnalyzedText[] }

function analyzeSentences(text: string): AnalyzedText[] {
  if (lastAnalyzed.text !== text) lastAnalyzed = { text, sentences: splitIntoSentences(text).map(analyzeText) }
  return lastAnalyzed.sentences
}

const STARTS_WITH_PRONOUN = /^(?:he|she|it|they|er|sie|es|il|elle|他|她)(?!\p{L})/iu

/**
 * Returns the sentences about a thread, including those that continue with "she" or "it". If there are none, returns
 * the whole text.
 */
export function sentencesAbout(thread: Thread, text: string): string {
  const isMentionedIn = createMentionTest(thread)
  const found: string[] = []
  let wasLastAboutThread = false
  for (const sentence of analyzeSentences(text)) {
    const continuesLast: boolean = wasLastAboutThread && STARTS_WITH_PRONOUN.test(sentence.original)
    wasLastAboutThread = continuesLast || isMentionedIn(sentence)
    if (wasLastAboutThread) found.push(sentence.original)
  }
  return found.join(' ') || text
}
