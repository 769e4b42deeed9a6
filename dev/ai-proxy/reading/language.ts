import { wordsOf } from './text.ts'

export type Language = 'en' | 'de' | 'fr' | 'zh'

/** The little words that no page of a language can do without, and that the others don't have. */
const LITTLE_WORDS: Record<Exclude<Language, 'zh'>, Set<string>> = {
  en: new Set('the and i my was with we is it had of to she he for at this that not but'.split(' ')),
  de: new Set(
    'ich und der die das ist war mit nicht wir ein eine auf habe den zu es mein meine im am heute'.split(' '),
  ),
  fr: new Set('je le la les et des est une un mon ma avec nous pas dans ai que du au pour il elle ce'.split(' ')),
}

/** The language a text is mostly written in. Where there is nothing to go by, English. */
export function languageOf(text: string): Language {
  const sample = text.slice(0, 3000)
  const han = sample.match(/\p{Script=Han}/gu)?.length ?? 0
  if (han * 4 > sample.length) return 'zh'
  const words = wordsOf(sample)
  const known = (language: keyof typeof LITTLE_WORDS) => words.filter((word) => LITTLE_WORDS[language].has(word)).length
  const [best] = (['en', 'de', 'fr'] as const)
    .map((language) => ({ language, count: known(language) }))
    .sort((a, b) => b.count - a.count)
  return best?.language ?? 'en'
}
