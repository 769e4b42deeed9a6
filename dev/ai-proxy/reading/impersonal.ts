import { labelWords } from '../words/events.ts'
import { isFirstName } from '../words/first-names.ts'
import { isRelative } from '../words/people.ts'
import { languageOf } from './language.ts'
import { capitalized, uncapitalized, wordsOf } from './text.ts'

const PERSONAL = new Set(
  `i me my mine we us our ours myself you your yours ich mich mir mein meine meinen meinem meiner wir uns unser unsere du dich dir dein
  deine je j m me moi mon ma mes nous notre nos tu te ton ta tes 我 我们 你 你们 我的 你的`.split(/\s+/),
)

/** A moment's name for a chapter, which speaks neither as its writer nor to them. Null when it can't do without. */
export function impersonal(name: string): string | null {
  const plain = name.replace(/[[\]]/g, '')
  if (languageOf(plain) === 'other') return plain
  const told = plain
    .replace(/^(?:Ich|Wir) (\p{Ll})/u, '$1')
    // "Dinner with the wife" sounds unkind.
    .replace(/\b(?:[Mm]y|[Oo]ur) (?=(\p{Ll}+))/gu, (_my, whose: string) =>
      isRelative(whose) || ALWAYS_CAPITAL.test(capitalized(whose)) ? '' : 'the ',
    )
    .replace(/ (?:me|us)(?= (?!to ))/g, '')
  return wordsOf(told).some((word) => PERSONAL.has(word)) ? null : capitalized(told)
}

const ALWAYS_CAPITAL =
  /^(?:Mrs?|Ms|Dr|Herr|Frau|Mum|Mom|Dad|Grandma|Grandpa|Grandad|Granddad|Granny|Gran|Christmas|Easter|Mama|Papa|Oma|Opa|Maman|\p{Lu}+)(?:['’]s)?$/u

/** "On 4 January, first run of the year", but "On 4 January, Petra shut her door". */
export function inSentence(name: string, content: string): string {
  const [first = ''] = name.split(/\s/, 1)
  const [word = ''] = wordsOf(first)
  const isProper = isFirstName(word) || ALWAYS_CAPITAL.test(first) || stands(first, content)
  // Every German noun has a capital, so only little words and what stands small elsewhere are written small.
  const isNoun =
    languageOf(content) === 'de' &&
    !labelWords.de.weak.has(first.toLowerCase()) &&
    !content.includes(` ${first.toLowerCase()} `)
  return isProper || isNoun ? name : uncapitalized(name)
}

/** With its capital in the middle of a sentence. "The" doesn't stand in "Theo". */
const stands = (word: string, text: string) => {
  const at = text.indexOf(` ${word}`)
  return at > 0 && /[\p{Ll},]/u.test(text[at - 1] ?? '') && !/\p{L}/u.test(text[at + 1 + word.length] ?? '')
}
