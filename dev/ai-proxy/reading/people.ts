import { isFirstName } from '../words/first-names.ts'
import { actions, beforePeople, isRelative, noNames } from '../words/people.ts'
import { languageOf } from './language.ts'
import { folded, sentencesOf } from './text.ts'

/** Finds the people in a text by their names, and how the writer introduces them. */

export interface Person {
  name: string
  /** "sister", where the text says "my sister Ana". */
  relation?: string
}

const MY = '(?:[Mm]y|[Oo]ur|[Mm]eine?[mnrs]?|[Uu]nsere?[mnrs]?|[Mm]on|[Mm]a|[Mm]es|[Nn]otre)'
const TITLE = '(?:Mrs?|Ms|Dr|Prof|Herr|Frau|Mme|Madame|Monsieur)'
const NAME = new RegExp(
  `(?:${MY} (?:\\p{Ll}+ )?(?<relation>\\p{L}+),? )?(?:(?<title>${TITLE})\\.? )?(?<first>\\p{Lu}\\p{Ll}+(?:-\\p{Lu}\\p{Ll}+)?)(?: (?<last>\\p{Lu}\\p{Ll}+))?`,
  'gu',
)

/** By a friend's name of Chinese form: 小李, 老王, 阿芳; or any short one behind 朋友 and the like. */
const CHINESE_NAME =
  /(?<relation>朋友|同事|姐姐|妹妹|哥哥|弟弟|老师|男朋友|女朋友|丈夫|妻子|老公|老婆|老板|邻居|室友|女儿|儿子)?(?<name>[小老阿][李王张刘陈杨赵黄周吴徐孙胡朱林何郭罗梁宋郑谢韩唐冯董程曹袁邓许沈曾彭吕明红丽芳华军梅兰美玲强伟])/gu

export function peopleIn(text: string): Person[] {
  const people = new Map<string, Person>()
  const meet = (name: string, relation?: string) => {
    const [first = name] = name.split(' ')
    const key = TITLED.test(name) ? name : first
    const known = people.get(key)
    const longest = known && known.name.length >= name.length ? known.name : name
    people.set(key, { name: longest, relation: known?.relation ?? relation })
  }

  for (const { groups = {} } of text.matchAll(CHINESE_NAME)) meet(groups.name ?? '', groups.relation)

  const isGerman = languageOf(text) === 'de'
  for (const sentence of sentencesOf(text)) {
    for (const match of sentence.matchAll(NAME)) {
      let { title, first = '', last = '' } = match.groups ?? {}
      const relation = match.groups?.relation?.toLowerCase()
      // "Told Ben"
      if (!isFirstName(first) && isFirstName(last)) [first, last] = [last, '']
      // "Annas Geburtstag"
      if (isGerman && !isFirstName(first) && isFirstName(first.replace(/s$/, ''))) first = first.replace(/s$/, '')
      if (noNames.has(first.toLowerCase())) continue
      const isIntroduced = relation !== undefined && isRelative(folded(relation))
      const isMyWife = title === 'Frau' && /^[mM]eine/.test(match[0])
      if (title && !isMyWife) meet(`${title} ${first}`)
      else if (isIntroduced || isMyWife || isFirstName(first) || (!isGerman && acts(sentence, match, first))) {
        // Every German noun has a capital: "Anna Kuchen" would be somebody else.
        const hasSurname = last && !isGerman && !noNames.has(last.toLowerCase())
        meet(hasSurname ? `${first} ${last}` : first, isMyWife ? 'frau' : isIntroduced ? relation : undefined)
      }
    }
  }
  return [...people.values()]
}

const TITLED = new RegExp(`^${TITLE} `)

/** An unusual name counts as a person's when it does something or is spoken to. Places do neither, nor do first words. */
function acts(sentence: string, match: RegExpMatchArray, first: string): boolean {
  const at = sentence.indexOf(first, match.index)
  if (at === 0) return false
  const before = sentence.slice(0, at).match(/(\p{L}+)\W*$/u)?.[1]
  const after = sentence.slice(at + first.length).match(/^(?:['’]s)? (\p{L}+)/u)?.[1]
  return (
    beforePeople.has(before?.toLowerCase() ?? '') ||
    (actions.has(after ?? '') && !/^(in|at|near|from|to|the)$/i.test(before ?? ''))
  )
}
