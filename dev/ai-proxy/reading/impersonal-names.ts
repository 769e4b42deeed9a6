import { isFirstName } from '../words/first-names.ts'
import { labelRules } from '../words/label-rules.ts'
import { isRelationWord } from '../words/people.ts'
import { detectLanguage } from './language.ts'
import { capitalize, normalizedWords, uncapitalize } from './text.ts'

const PERSONAL_PRONOUNS = new Set(
  `i me my mine we us our ours myself you your yours ich mich mir mein meine meinen meinem meiner wir uns unser unsere du dich dir dein
  deine je j m me moi mon ma mes nous notre nos tu te ton ta tes 我 我们 你 你们 我的 你的`.split(/\s+/),
)

const ALWAYS_CAPITALIZED =
  /^(?:Mrs?|Ms|Dr|Herr|Frau|Mum|Mom|Dad|Grandma|Grandpa|Grandad|Granddad|Granny|Gran|Christmas|Easter|Mama|Papa|Oma|Opa|Maman|\p{Lu}+)(?:['’]s)?$/u

/**
 * Returns a moment's name without words such as "I", "my" and "you", because chapters don't use them. Returns null if
 * the name makes no sense without such a word.
 */
export function toImpersonalName(name: string): string | null {
  const plainName = name.replace(/[[\]]/g, '')
  if (detectLanguage(plainName) === 'other') return plainName

  const impersonalName = removeObjects(replacePossessives(removeGermanSubject(plainName)))
  const isStillPersonal = normalizedWords(impersonalName).some((word) => PERSONAL_PRONOUNS.has(word))
  return isStillPersonal ? null : capitalize(impersonalName)
}

const removeGermanSubject = (name: string) => name.replace(/^(?:Ich|Wir) (\p{Ll})/u, '$1')

/** Replaces "my" with "the". Before a person, removes "my" completely, because "Dinner with the wife" sounds unkind. */
const replacePossessives = (name: string) =>
  name.replace(/\b(?:[Mm]y|[Oo]ur) (?=(\p{Ll}+))/gu, (_my, nextWord: string) => {
    const isPerson = isRelationWord(nextWord) || ALWAYS_CAPITALIZED.test(capitalize(nextWord))
    return isPerson ? '' : 'the '
  })

/** Removes "me" and "us". Keeps "me" in "asked me to marry him", which means something else without it. */
const removeObjects = (name: string) => name.replace(/ (?:me|us)(?= (?!to ))/g, '')

/**
 * Changes the first letter of a moment's name to lower case, for use within a sentence: "On 4 January, first run of the
 * year". Proper names keep their capital: "On 4 January, Petra shut her door".
 *
 * `properNames` may contain more names, each after a comma. They aren't part of `content`, because they would distort
 * the detection of its language.
 */
export function adaptNameToSentence(name: string, content: string, properNames: string): string {
  const [firstWord = ''] = name.split(/\s/, 1)
  const [normalizedWord = ''] = normalizedWords(firstWord)
  const isProperName =
    isFirstName(normalizedWord) ||
    ALWAYS_CAPITALIZED.test(firstWord) ||
    isCapitalizedWithinSentence(firstWord, `${properNames}. ${content}`)
  const keepsCapital = isProperName || (detectLanguage(content) === 'de' && looksLikeGermanNoun(firstWord, content))
  return keepsCapital ? name : uncapitalize(name)
}

/**
 * Returns whether a capitalised German word is a noun. All German nouns are capitalised, so a word that the text also
 * contains in lower case isn't a noun. Common words such as "mit" aren't nouns, either.
 */
function looksLikeGermanNoun(word: string, text: string): boolean {
  const lowerCase = word.toLowerCase()
  const isCommonWord = labelRules.de.neverAtEnd.has(lowerCase)
  const isAlsoInLowerCase = text.includes(` ${lowerCase} `)
  return !isCommonWord && !isAlsoInLowerCase
}

/** Returns whether a capitalised word also occurs in the middle of a sentence. Looks only at its first occurrence. */
function isCapitalizedWithinSentence(word: string, text: string): boolean {
  const spaceAndWord = ` ${word}`
  const start = text.indexOf(spaceAndWord)
  if (start < 0) return false
  const characterBefore = text.charAt(start - 1)
  const characterAfter = text.charAt(start + spaceAndWord.length)
  const isWithinSentence = /[\p{Ll},]/u.test(characterBefore)
  const isWholeWord = !/\p{L}/u.test(characterAfter) // "Theo" doesn't contain "The"
  return isWithinSentence && isWholeWord
}
