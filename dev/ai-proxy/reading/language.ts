import { commonWords } from '../words/common-words.ts'
import { diaryVerbs } from '../words/sentence-starts.ts'
import { normalizedWords, normalizeText } from './text.ts'

/** The languages that this service can analyse, or "other". Texts in another language are quoted as they are. */
export type Language = 'en' | 'de' | 'fr' | 'zh' | 'other'

const languagesByWord = new Map<string, string[]>()
for (const [language, list] of Object.entries({ ...commonWords, en: `${commonWords.en} ${diaryVerbs}` })) {
  for (const word of new Set(normalizeText(list).split(/\s+/))) {
    languagesByWord.set(word, [...(languagesByWord.get(word) ?? []), language])
  }
}

export function detectLanguage(text: string): Language {
  const sample = text.slice(0, 3000)
  const chineseCharacters = sample.match(/\p{Script=Han}/gu)?.length ?? 0
  if (chineseCharacters > sample.length / 4) return 'zh'

  const { en = 0, de = 0, fr = 0, ...others } = countCommonWords(sample)
  const highest = Math.max(en, de, fr)
  const highestOfOthers = Math.max(0, ...Object.values(others))
  // Languages share many short words. If another language has as many matches, the text is probably written in that
  // language.
  if (highest <= highestOfOthers) return 'other'
  if (highest === en) return 'en'
  return highest === de ? 'de' : 'fr'
}

/** Returns how many words of a text are common words in each language. */
function countCommonWords(text: string): Record<string, number> {
  const counts: Record<string, number> = {}
  for (const word of normalizedWords(text)) {
    for (const language of languagesByWord.get(word) ?? []) counts[language] = (counts[language] ?? 0) + 1
  }
  return counts
}
