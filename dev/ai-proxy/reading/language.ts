import { littleWords } from '../words/little-words.ts'
import { deeds } from '../words/turns.ts'
import { folded, wordsOf } from './text.ts'

/** The four that the rules read. The words of any other stay as they are. */
export type Language = 'en' | 'de' | 'fr' | 'zh' | 'other'

const languagesOf = new Map<string, string[]>()
for (const [language, list] of Object.entries({ ...littleWords, en: `${littleWords.en} ${deeds}` })) {
  for (const word of new Set(folded(list).split(/\s+/))) {
    languagesOf.set(word, [...(languagesOf.get(word) ?? []), language])
  }
}

/** The language a text is mostly written in. */
export function languageOf(text: string): Language {
  const sample = text.slice(0, 3000)
  const han = sample.match(/\p{Script=Han}/gu)?.length ?? 0
  if (han * 4 > sample.length) return 'zh'
  const counts: Record<string, number> = {}
  for (const word of wordsOf(sample)) {
    for (const language of languagesOf.get(word) ?? []) counts[language] = (counts[language] ?? 0) + 1
  }
  const { en = 0, de = 0, fr = 0, ...others } = counts
  const most = Math.max(en, de, fr)
  // A word that two languages share proves neither.
  if (most <= Math.max(0, ...Object.values(others))) return 'other'
  return most === en ? 'en' : most === de ? 'de' : 'fr'
}
