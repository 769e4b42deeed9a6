import { isFirstName } from '../words/first-names.ts'
import { capitalizedNonNames, isRelationWord, verbsAfterNames, wordsBeforeNames } from '../words/people.ts'
import { detectLanguage } from './language.ts'
import { normalizeText, splitIntoSentences } from './text.ts'

/** Finds the names of people in a text, and their relation to the writer. */

export interface Person {
  name: string
  /** "sister" if the text says "my sister Ana". */
  relation?: string
}

const MY_OR_OUR = '(?:[Mm]y|[Oo]ur|[Mm]eine?[mnrs]?|[Uu]nsere?[mnrs]?|[Mm]on|[Mm]a|[Mm]es|[Nn]otre)'
const TITLE = '(?:Mrs?|Ms|Dr|Prof|Herr|Frau|Mme|Madame|Monsieur)'
const CAPITALIZED_WORD = '\\p{Lu}\\p{Ll}+'
/** Matches one or two capitalised words. A title or an introduction such as "my older sister" may stand before them. */
const POSSIBLE_NAME = new RegExp(
  [
    `(?:${MY_OR_OUR} (?:\\p{Ll}+ )?(?<relation>\\p{L}+),? )?`,
    `(?:(?<title>${TITLE})\\.? )?`,
    `(?<first>${CAPITALIZED_WORD}(?:-${CAPITALIZED_WORD})?)`,
    `(?: (?<last>${CAPITALIZED_WORD}))?`,
  ].join(''),
  'gu',
)

const CHINESE_RELATION = '朋友|同事|姐姐|妹妹|哥哥|弟弟|老师|男朋友|女朋友|丈夫|妻子|老公|老婆|老板|邻居|室友|女儿|儿子'
const CHINESE_NAME_ENDING =
  '[李王张刘陈杨赵黄周吴徐孙胡朱林何郭罗梁宋郑谢韩唐冯董程曹袁邓许沈曾彭吕明红丽芳华军梅兰美玲强伟]'
/** Matches Chinese names for friends, such as 小李, 老王 and 阿芳, and the relation before them, such as 朋友 ("friend"). */
const CHINESE_NAME = new RegExp(`(?<relation>${CHINESE_RELATION})?(?<name>[小老阿]${CHINESE_NAME_ENDING})`, 'gu')

/** Returns the people in a text. If somebody's name occurs several times, the longest form is used. */
export function findPeople(text: string): Person[] {
  const people = new Map<string, Person>()
  for (const person of findMentions(text)) {
    const key = STARTS_WITH_TITLE.test(person.name) ? person.name : firstWordOf(person.name)
    const known = people.get(key)
    people.set(key, known ? mergePersons(known, person) : person)
  }
  return [...people.values()]
}

const STARTS_WITH_TITLE = new RegExp(`^${TITLE} `)
const firstWordOf = (text: string) => text.split(' ', 1)[0] ?? ''

const mergePersons = (known: Person, mentioned: Person): Person => ({
  name: mentioned.name.length > known.name.length ? mentioned.name : known.name,
  relation: known.relation ?? mentioned.relation,
})

/** Yields a person for each mention of somebody, so the same person may occur several times. */
function* findMentions(text: string): Generator<Person> {
  for (const { groups } of text.matchAll(CHINESE_NAME)) {
    yield { name: groups?.name ?? '', relation: groups?.relation }
  }
  const isGerman = detectLanguage(text) === 'de'
  for (const sentence of splitIntoSentences(text)) {
    for (const match of sentence.matchAll(POSSIBLE_NAME)) {
      const person = toPerson(match, sentence, isGerman)
      if (person) yield person
    }
  }
}

/** Returns the person in a match of `POSSIBLE_NAME`, or null if the capitalised words aren't a name. */
function toPerson(match: RegExpMatchArray, sentence: string, isGerman: boolean): Person | null {
  const { firstName, surname } = readName(match, isGerman)
  if (capitalizedNonNames.has(firstName.toLowerCase())) return null
  const title = match.groups?.title
  if (title) return { name: `${title} ${firstName}` }

  const relation = readRelation(match)
  const isKnownName = relation !== undefined || isFirstName(firstName)
  // In German all nouns are capitalised, so an unknown word is never taken for a name.
  const isPerson = isKnownName || (!isGerman && behavesLikePerson(sentence, match, firstName))
  if (!isPerson) return null
  return { name: surname ? `${firstName} ${surname}` : firstName, relation }
}

/** Returns "sister" for a match such as "my sister Ana", and undefined if there is no such word before the name. */
function readRelation(match: RegExpMatchArray): string | undefined {
  const wordBeforeName = match.groups?.relation ?? ''
  return isRelationWord(normalizeText(wordBeforeName)) ? wordBeforeName.toLowerCase() : undefined
}

function readName(match: RegExpMatchArray, isGerman: boolean): { firstName: string; surname?: string } {
  const { first = '', last = '' } = match.groups ?? {}
  // In "Told Ben", only the second word is a name.
  const isOnlySecondWordName = !isFirstName(first) && isFirstName(last)
  const firstName = isOnlySecondWordName ? last : first
  // The word after a German name may be a noun and no surname: "Anna Kuchen" ("Anna cake").
  if (isGerman) return { firstName: removeGenitive(firstName) }
  const hasSurname = !isOnlySecondWordName && !capitalizedNonNames.has(last.toLowerCase())
  return { firstName, surname: hasSurname ? last : undefined }
}

/** Returns "Anna" for "Annas", as in "Annas Geburtstag". */
function removeGenitive(germanName: string): string {
  const withoutEnding = germanName.replace(/s$/, '')
  return !isFirstName(germanName) && isFirstName(withoutEnding) ? withoutEnding : germanName
}

const LAST_WORD = /(\p{L}+)\W*$/u
const NEXT_WORD = /^(?:['’]s)? (\p{L}+)/u

/**
 * Returns whether an unknown name belongs to a person. This is the case if the person does something ("Zoltan said") or
 * is spoken to ("told Zoltan"). The first word of a sentence is never taken for a name.
 */
function behavesLikePerson(sentence: string, match: RegExpMatchArray, name: string): boolean {
  const start = sentence.indexOf(name, match.index)
  const isFirstWord = start === 0
  if (isFirstWord) return false
  const [, wordBefore = ''] = sentence.slice(0, start).match(LAST_WORD) ?? []
  const [, wordAfter = ''] = sentence.slice(start + name.length).match(NEXT_WORD) ?? []
  const isSpokenTo = wordsBeforeNames.has(wordBefore.toLowerCase())
  const isPlace = /^(in|at|near|from|to|the)$/i.test(wordBefore)
  const doesSomething = verbsAfterNames.has(wordAfter) && !isPlace
  return isSpokenTo || doesSomething
}
