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
const NAME = new RegExp(
  `(?:${MY_OR_OUR} (?:\\p{Ll}+ )?(?<relation>\\p{L}+),? )?(?:(?<title>${TITLE})\\.? )?(?<first>\\p{Lu}\\p{Ll}+(?:-\\p{Lu}\\p{Ll}+)?)(?: (?<last>\\p{Lu}\\p{Ll}+))?`,
  'gu',
)

/** Matches Chinese names for friends, such as 小李, 老王 and 阿芳, and the relation before them, such as 朋友 ("friend"). */
const CHINESE_NAME =
  /(?<relation>朋友|同事|姐姐|妹妹|哥哥|弟弟|老师|男朋友|女朋友|丈夫|妻子|老公|老婆|老板|邻居|室友|女儿|儿子)?(?<name>[小老阿][李王张刘陈杨赵黄周吴徐孙胡朱林何郭罗梁宋郑谢韩唐冯董程曹袁邓许沈曾彭吕明红丽芳华军梅兰美玲强伟])/gu

export function findPeople(text: string): Person[] {
  const people = new Map<string, Person>()
  const meet = (name: string, relation?: string) => {
    const [first = name] = name.split(' ')
    const key = STARTS_WITH_TITLE.test(name) ? name : first
    const known = people.get(key)
    const longest = known && known.name.length >= name.length ? known.name : name
    people.set(key, { name: longest, relation: known?.relation ?? relation })
  }

  for (const { groups = {} } of text.matchAll(CHINESE_NAME)) meet(groups.name ?? '', groups.relation)

  const isGerman = detectLanguage(text) === 'de'
  for (const sentence of splitIntoSentences(text)) {
    for (const match of sentence.matchAll(NAME)) {
      let { title, first = '', last = '' } = match.groups ?? {}
      const relation = match.groups?.relation?.toLowerCase()
      // In "Told Ben", only the second word is a name.
      if (!isFirstName(first) && isFirstName(last)) [first, last] = [last, '']
      // In German, "Annas Geburtstag" is the birthday of Anna.
      if (isGerman && !isFirstName(first) && isFirstName(first.replace(/s$/, ''))) first = first.replace(/s$/, '')
      if (capitalizedNonNames.has(first.toLowerCase())) continue
      const isIntroduced = relation !== undefined && isRelationWord(normalizeText(relation))
      const isMyWife = title === 'Frau' && /^[mM]eine/.test(match[0])
      if (title && !isMyWife) meet(`${title} ${first}`)
      else if (
        isIntroduced ||
        isMyWife ||
        isFirstName(first) ||
        (!isGerman && behavesLikePerson(sentence, match, first))
      ) {
        // In German, the next word may be a noun and no surname: "Anna Kuchen" ("Anna cake").
        const hasSurname = last && !isGerman && !capitalizedNonNames.has(last.toLowerCase())
        meet(hasSurname ? `${first} ${last}` : first, isMyWife ? 'frau' : isIntroduced ? relation : undefined)
      }
    }
  }
  return [...people.values()]
}

const STARTS_WITH_TITLE = new RegExp(`^${TITLE} `)

/**
 * Returns whether an unknown name belongs to a person. This is the case if the person does something ("Zoltan said") or
 * is spoken to ("told Zoltan"). The first word of a sentence is never taken for a name.
 */
function behavesLikePerson(sentence: string, match: RegExpMatchArray, first: string): boolean {
  const at = sentence.indexOf(first, match.index)
  if (at === 0) return false
  const before = sentence.slice(0, at).match(/(\p{L}+)\W*$/u)?.[1]
  const after = sentence.slice(at + first.length).match(/^(?:['’]s)? (\p{L}+)/u)?.[1]
  return (
    wordsBeforeNames.has(before?.toLowerCase() ?? '') ||
    (verbsAfterNames.has(after ?? '') && !/^(in|at|near|from|to|the)$/i.test(before ?? ''))
  )
}
