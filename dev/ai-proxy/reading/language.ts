import { commonWords } from '../words/common-words.ts'
import { diaryVerbs } from '../words/sentence-starts.ts'
import { normalizedWords, normalizeText } from './text.ts'

/** The languages that the rules can read, or "other". Texts in another language are quoted as they are. */
export type Language = 'en' | 'de' | 'fr' | 'zh' | 'other'

const languagesByWord = new Map<string, string[]>()
for (const [language, list] of Object.entries({ ...commonWords, en: `${commonWords.en} ${diaryVerbs}` })) {
  for (const word of new Set(normalizeText(list).split(/\s+/))) {
    languagesByWord.set(word, [...(languagesByWord.get(word) ?? []), language])
  }
}

/** Returns the language in which most of a text is written. */
export function detectLanguage(text: string): Language {
  const sample = text.slice(0, 3000)
  const hanCount = sample.match(/\p{Script=Han}/gu)?.length ?? 0
  if (hanCount * 4 > sample.length) return 'zh'
  const counts: Record<string, number> = {}
  for (const word of normalizedWords(sample)) {
    for (const language of languagesByWord.get(word) ?? []) counts[language] = (counts[language] ?? 0) + 1
  }
  const { en = 0, de = 0, fr = 0, ...others } = counts
  const highest = Math.max(en, de, fr)
  // Languages share many short words. If another language has as many matches, the text is probably written in that
  // one.
  if (highest <= Math.max(0, ...Object.values(others))) return 'other'
  return highest === en ? 'en' : highest === de ? 'de' : 'fr'
}
