import { isFirstName } from '../words/first-names.ts'
import { labelRules } from '../words/label-rules.ts'
import { isRelationWord } from '../words/people.ts'
import { detectLanguage } from './language.ts'
import { capitalize, normalizedWords, uncapitalize } from './text.ts'

const PERSONAL_PRONOUNS = new Set(
  `i me my mine we us our ours myself you your yours ich mich mir mein meine meinen meinem meiner wir uns unser unsere du dich dir dein
  deine je j m me moi mon ma mes nous notre nos tu te ton ta tes 我 我们 你 你们 我的 你的`.split(/\s+/),
)

/**
 * Returns a moment's name without words such as "I", "my" and "you", because chapters don't use them. Returns null if
 * the name makes no sense without such a word.
 */
export function toImpersonalName(name: string): string | null {
  const plain = name.replace(/[[\]]/g, '')
  if (detectLanguage(plain) === 'other') return plain
  const told = plain
    .replace(/^(?:Ich|Wir) (\p{Ll})/u, '$1')
    // Replace "my" by "the", but leave it out before a person: "Dinner with the wife" sounds unkind.
    .replace(/\b(?:[Mm]y|[Oo]ur) (?=(\p{Ll}+))/gu, (_my, whose: string) =>
      isRelationWord(whose) || ALWAYS_CAPITALIZED.test(capitalize(whose)) ? '' : 'the ',
    )
    .replace(/ (?:me|us)(?= (?!to ))/g, '')
  return normalizedWords(told).some((word) => PERSONAL_PRONOUNS.has(word)) ? null : capitalize(told)
}

const ALWAYS_CAPITALIZED =
  /^(?:Mrs?|Ms|Dr|Herr|Frau|Mum|Mom|Dad|Grandma|Grandpa|Grandad|Granddad|Granny|Gran|Christmas|Easter|Mama|Papa|Oma|Opa|Maman|\p{Lu}+)(?:['’]s)?$/u

/**
 * Writes the first letter of a moment's name small, for use within a sentence: "On 4 January, first run of the year".
 * Proper names keep their capital: "On 4 January, Petra shut her door".
 */
export function adaptNameToSentence(name: string, content: string): string {
  const [first = ''] = name.split(/\s/, 1)
  const [word = ''] = normalizedWords(first)
  const isProper = isFirstName(word) || ALWAYS_CAPITALIZED.test(first) || isCapitalizedWithinSentence(first, content)
  // German nouns keep their capital, too. A word is no noun if it is a common word such as "mit", or if the text
  // contains it in lower case.
  const isNoun =
    detectLanguage(content) === 'de' &&
    !labelRules.de.neverAtEnd.has(first.toLowerCase()) &&
    !content.includes(` ${first.toLowerCase()} `)
  return isProper || isNoun ? name : uncapitalize(name)
}

/**
 * Returns whether a text contains a word with a capital letter in the middle of a sentence. "The" isn't found in
 * "Theo".
 */
const isCapitalizedWithinSentence = (word: string, text: string) => {
  const at = text.indexOf(` ${word}`)
  return at > 0 && /[\p{Ll},]/u.test(text[at - 1] ?? '') && !/\p{L}/u.test(text[at + 1 + word.length] ?? '')
}
