import { isFirstName } from '../words/first-names.ts'
import { type Passage, read } from './passage.ts'
import { sentencesOf, stemOf, wordsOf } from './text.ts'

export interface Thread {
  name?: string | null
  type?: string | null
}

const SILENT = new Set(
  'mr mrs ms dr prof herr frau mme madame monsieur the my our a an and of for project der die das la le'.split(' '),
)

/** Tells of any passage whether it speaks of this thread: by its name, or by one of its words as "ran" is one of Running. */
export function mentioning({ name, type }: Thread): (passage: Passage) => boolean {
  const title = name?.trim() ?? ''
  const words = wordsOf(title).filter((word) => !SILENT.has(word))
  if (words.length === 0) return () => false
  const phrase = ` ${words.join(' ')} `
  const { pursuits: ways } = read(title)
  const names = title.split(/\s+/).filter((part) => part.length > 1 && !SILENT.has(part.replace('.', '').toLowerCase()))
  // Chapters tell no type.
  const isPerson = type ? type === 'RELATIONSHIP' : names.some(isFirstName)
  const isPhrase = ways.size === 0 && (!isPerson || words.length > 1)

  return (passage) => {
    if (isUnspaced(title) ? passage.text.includes(title) : isPhrase && passage.line.includes(phrase)) return true
    for (const pursuit of ways) if (passage.pursuits.has(pursuit)) return true
    if (isPerson) return names.some((part) => namesPerson(passage, part))
    if (ways.size > 0) return false
    return (
      words.every((word) => passage.stems.has(stemOf(word))) ||
      ((type ?? 'WORK') === 'WORK' && namesPlace(passage, words))
    )
  }
}

const isUnspaced = (text: string) => /\p{Script=Han}/u.test(text)

/** "Will" and "Rose" are words too, so a name that is not known as one must have its capital. "Annas" is Anna's. */
function namesPerson(passage: Passage, name: string): boolean {
  if (isFirstName(name)) {
    const [word = ''] = wordsOf(name)
    return passage.line.includes(` ${word} `) || passage.line.includes(` ${word}s `)
  }
  const at = passage.text.indexOf(name)
  return at >= 0 && !/\p{L}/u.test(passage.text[at - 1] ?? '') && !/\p{L}/u.test(passage.text[at + name.length] ?? '')
}

/** Whoever works at the Linden library calls it "the library". */
const namesPlace = ({ line }: Passage, words: string[]) => words.length > 1 && line.includes(` the ${words.at(-1)} `)

/** A moment is asked about for one thread after the other. */
let lastRead = { text: '', sentences: [] as Passage[] }
function readSentences(text: string): Passage[] {
  if (lastRead.text !== text) lastRead = { text, sentences: sentencesOf(text).map(read) }
  return lastRead.sentences
}

/** The sentences about a thread, with those that go on about it by "she" or "it". */
export function sentencesAbout(thread: Thread, text: string): string {
  const isIn = mentioning(thread)
  let isAbout = false
  const about = readSentences(text).filter((sentence) => {
    isAbout =
      isIn(sentence) || (isAbout && /^(?:he|she|it|they|er|sie|es|il|elle|他|她)(?!\p{L})/iu.test(sentence.text))
    return isAbout
  })
  return about.map((sentence) => sentence.text).join(' ') || text
}
