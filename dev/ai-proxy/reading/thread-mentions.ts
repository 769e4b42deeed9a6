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

/**
 * Returns a function that tells whether a text mentions this thread. The text may contain the thread's name, or another
 * word for the same topic: "ran" mentions the thread "Running".
 */
export function createMentionTest({ name, type }: Thread): (passage: AnalyzedText) => boolean {
  const title = name?.trim() ?? ''
  const words = normalizedWords(title).filter((word) => !IGNORED_WORDS.has(word))
  if (words.length === 0) return () => false
  const phrase = ` ${words.join(' ')} `
  const { pursuits: ways } = analyzeText(title)
  const names = title
    .split(/\s+/)
    .filter((part) => part.length > 1 && !IGNORED_WORDS.has(part.replace('.', '').toLowerCase()))
  // Requests for a chapter don't contain the types of threads.
  const isPerson = type ? type === 'RELATIONSHIP' : names.some(isFirstName)
  const isPhrase = ways.size === 0 && (!isPerson || words.length > 1)

  return (passage) => {
    if (isChinese(title) ? passage.text.includes(title) : isPhrase && passage.spacedWords.includes(phrase)) return true
    for (const pursuit of ways) if (passage.pursuits.has(pursuit)) return true
    if (isPerson) return names.some((part) => mentionsPersonName(passage, part))
    if (ways.size > 0) return false
    return (
      words.every((word) => passage.stems.has(stemOf(word))) ||
      ((type ?? 'WORK') === 'WORK' && mentionsPlaceBriefly(passage, words))
    )
  }
}

const isChinese = (text: string) => /\p{Script=Han}/u.test(text)

/**
 * Returns whether a text contains a person's name. "Will" and "Rose" are also ordinary words, so a name needs its
 * capital letter unless it is in the list of first names. "Annas" counts as "Anna".
 */
function mentionsPersonName(passage: AnalyzedText, name: string): boolean {
  if (isFirstName(name)) {
    const [word = ''] = normalizedWords(name)
    return passage.spacedWords.includes(` ${word} `) || passage.spacedWords.includes(` ${word}s `)
  }
  const at = passage.text.indexOf(name)
  return at >= 0 && !/\p{L}/u.test(passage.text[at - 1] ?? '') && !/\p{L}/u.test(passage.text[at + name.length] ?? '')
}

/** Returns whether a text mentions a place by its last word: "the library" for "Linden library". */
const mentionsPlaceBriefly = ({ spacedWords: line }: AnalyzedText, words: string[]) =>
  words.length > 1 && line.includes(` the ${words.at(-1)} `)

/** The sentences of the last text. They are kept because the program checks each thread with the same text. */
let lastAnalyzed = { text: '', sentences: [] as AnalyzedText[] }
function analyzeSentences(text: string): AnalyzedText[] {
  if (lastAnalyzed.text !== text) lastAnalyzed = { text, sentences: splitIntoSentences(text).map(analyzeText) }
  return lastAnalyzed.sentences
}

/**
 * Returns the sentences about a thread, including those that continue with "she" or "it". If there are none, returns
 * the whole text.
 */
export function sentencesAbout(thread: Thread, text: string): string {
  const isIn = createMentionTest(thread)
  let isAbout = false
  const about = analyzeSentences(text).filter((sentence) => {
    isAbout =
      isIn(sentence) || (isAbout && /^(?:he|she|it|they|er|sie|es|il|elle|他|她)(?!\p{L})/iu.test(sentence.text))
    return isAbout
  })
  return about.map((sentence) => sentence.text).join(' ') || text
}
