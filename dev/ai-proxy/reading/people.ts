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
/** Matches any capitalised words, with a title or an introduction such as "my older sister" before them. */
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
  const addPerson = ({ name, relation }: Person) => {
    const [firstName = name] = name.split(' ')
    const key = STARTS_WITH_TITLE.test(name) ? name : firstName
    const known = people.get(key)
    const longestName = known && known.name.length >= name.length ? known.name : name
    people.set(key, { name: longestName, relation: known?.relation ?? relation })
  }

  for (const { groups } of text.matchAll(CHINESE_NAME))
    addPerson({ name: groups?.name ?? '', relation: groups?.relation })
  const isGerman = detectLanguage(text) === 'de'
  for (const sentence of splitIntoSentences(text)) {
    for (const match of sentence.matchAll(POSSIBLE_NAME)) {
      const person = toPerson(match, sentence, isGerman)
      if (person) addPerson(person)
    }
  }
  return [...people.values()]
}

const STARTS_WITH_TITLE = new RegExp(`^${TITLE} `)

/** Returns the person in a match of `POSSIBLE_NAME`, or null if the capitalised words aren't a name. */
function toPerson(match: RegExpMatchArray, sentence: string, isGerman: boolean): Person | null {
  const { title, relation = '' } = match.groups ?? {}
  const { firstName, surname } = readName(match, isGerman)
  if (capitalizedNonNames.has(firstName.toLowerCase())) return null
  // "Meine Frau Anna" means "my wife Anna", and not "Mrs Anna".
  const isWife = title === 'Frau' && /^[mM]eine/.test(match[0])
  if (title && !isWife) return { name: `${title} ${firstName}` }

  const isIntroduced = isRelationWord(normalizeText(relation))
  const isKnownName = isIntroduced || isWife || isFirstName(firstName)
  // In German all nouns are capitalised, so an unknown word is never taken for a name.
  if (!isKnownName && (isGerman || !behavesLikePerson(sentence, match, firstName))) return null
  const name = surname ? `${firstName} ${surname}` : firstName
  if (isWife) return { name, relation: 'frau' }
  return isIntroduced ? { name, relation: relation.toLowerCase() } : { name }
}

function readName(match: RegExpMatchArray, isGerman: boolean): { firstName: string; surname?: string } {
  const { first = '', last = '' } = match.groups ?? {}
  // In "Told Ben", only the second word is a name.
  if (!isFirstName(first) && isFirstName(last)) return { firstName: isGerman ? removeGenitive(last) : last }
  // The word after a German name may be a noun and no surname: "Anna Kuchen" ("Anna cake").
  if (isGerman) return { firstName: removeGenitive(first) }
  return { firstName: first, surname: capitalizedNonNames.has(last.toLowerCase()) ? undefined : last }
}

/** Returns "Anna" for "Annas", as in "Annas Geburtstag". */
function removeGenitive(germanName: string): string {
  const withoutEnding = germanName.replace(/s$/, '')
  return !isFirstName(germanName) && isFirstName(withoutEnding) ? withoutEnding : germanName
}

/**
 * Returns whether an unknown name belongs to a person. This is the case if the person does something ("Zoltan said") or
 * is spoken to ("told Zoltan"). The first word of a sentence is never taken for a name.
 */
function behavesLikePerson(sentence: string, match: RegExpMatchArray, name: string): boolean {
  const start = sentence.indexOf(name, match.index)
  if (start === 0) return false
  const [, wordBefore = ''] = sentence.slice(0, start).match(/(\p{L}+)\W*$/u) ?? []
  const [, wordAfter = ''] = sentence.slice(start + name.length).match(/^(?:['’]s)? (\p{L}+)/u) ?? []
  if (wordsBeforeNames.has(wordBefore.toLowerCase())) return true
  const isPlace = /^(in|at|near|from|to|the)$/i.test(wordBefore)
  return verbsAfterNames.has(wordAfter) && !isPlace
}
