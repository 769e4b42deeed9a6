import type { ThreadType } from '#shared/memory-vocabulary.ts'
import { isFirstName } from '../words/first-names.ts'
import type { Pursuit } from '../words/pursuits.ts'
import { signsIn } from '../words/signs.ts'
import { type Language, languageOf } from './language.ts'
import { type Passage, read } from './passage.ts'
import { peopleIn } from './people.ts'
import { pursuitsIn } from './pursuits.ts'
import { capitalized, sentencesOf, wordsOf } from './text.ts'
import { mentioning } from './threads.ts'

/** Somebody or something that a journal may go on about, and that would make a thread then. */
export interface Subject {
  name: string
  type: ThreadType
  /** The text itself says that this goes on: "my sister Ana", "piano lesson". */
  isLasting: boolean
  isIn: (passage: Passage) => boolean
  /** Finds it by words. */
  query: string
}

/** "The Linden library", "our Atlas project", "project Atlas", "my new job at Nordlicht". */
const PLACES_OF_WORK = [
  /\b(?:[Tt]he|[Oo]ur|at) (\p{Lu}\p{Ll}+ (?:library|project|museum|school|university|hospital|company|studio|theatre|exhibition|app|clinic|restaurant))\b/gu,
  /(?:[Pp]roject|Projekt|projet) (\p{Lu}\p{L}+)/gu,
  /\b(?:[Jj]ob|[Ww]ork|[Ww]orking|[Ii]nternship|[Ii]nterview|[Dd]ay|[Ww]eek|[Ss]hift) at (\p{Lu}[\p{L}&]+)(?!['’])/gu,
]

export function subjectsIn(texts: string[]): Subject[] {
  const whole = texts.join('\n\n')
  const language = languageOf(whole)
  const subjects = new Map<string, Subject>()
  const meet = (name: string, type: ThreadType, isLasting: boolean, words: string[] = [name]) => {
    const key = name.toLowerCase()
    if (subjects.has(key)) return
    subjects.set(key, { name, type, isLasting, isIn: mentioning({ name, type }), query: words.join(' ').slice(0, 200) })
  }

  for (const { name, relation } of peopleIn(whole)) meet(name, 'RELATIONSHIP', relation !== undefined)
  for (const [, name = ''] of PLACES_OF_WORK.flatMap((pattern) => [...whole.matchAll(pattern)])) {
    if (!isFirstName(name)) meet(name, 'WORK', false)
  }
  for (const [pursuit, { isLasting, written }] of evidenceOfPursuits(whole)) {
    const { type, words } = pursuit
    // Whoever writes "Mom" has no "Mum".
    const isFamily = type === 'RELATIONSHIP' && language !== 'zh'
    meet(isFamily ? written : nameOf(pursuit, language), type, isLasting && !isFamily, words)
  }
  return [...subjects.values()]
}

const nameOf = ({ names }: Pursuit, language: Language) => names[language] ?? names.en ?? Object.values(names)[0] ?? ''

function evidenceOfPursuits(text: string) {
  const found = new Map<Pursuit, { isLasting: boolean; written: string }>()
  for (const sentence of sentencesOf(text)) {
    const isLasting = signsIn(sentence).has('lasting')
    for (const { pursuit, found: word } of pursuitsIn(wordsOf(sentence))) {
      const known = found.get(pursuit)
      const written = known?.written ?? capitalized(word)
      found.set(pursuit, { isLasting: isLasting || (known?.isLasting ?? false), written })
    }
  }
  return found
}

/** Whether a thread of the journal is about the same, under whatever name. */
export const isKnown = ({ name, type }: Subject, threads: { name: string | null; type: string | null }[]) =>
  threads.some((thread) => {
    const isSame = thread.name?.trim().toLowerCase().replace(/\s+/g, ' ') === name.toLowerCase()
    return isSame || (thread.type === type && mentioning(thread)(read(name)))
  })
