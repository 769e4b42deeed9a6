import { isFirstName } from '../words/first-names.ts'
import { languageOf } from './language.ts'
import { wordsOf } from './text.ts'

const PERSONAL = new Set(
  `i me my mine we us our ours myself you your yours ich mich mir mein meine meinen meinem meiner wir uns unser unsere du dich dir dein
  deine je j m me moi mon ma mes nous notre nos tu te ton ta tes 我 我们 你 你们 我的 你的`.split(/\s+/),
)

/** A moment's name for a chapter, which speaks neither as its writer nor to them. Null when it can't do without. */
export function impersonal(name: string): string | null {
  const told = name
    .replace(/\b(?:my|our) (?=\p{Ll})/gu, 'the ')
    .replace(/ (?:me|us)(?= )/g, '')
    .replace(/[[\]]/g, '')
  return wordsOf(told).some((word) => PERSONAL.has(word)) ? null : told
}

const ALWAYS_CAPITAL =
  /^(?:Mrs?|Ms|Dr|Herr|Frau|Mum|Mom|Dad|Grandma|Grandpa|Mama|Papa|Oma|Opa|Maman|\p{Lu}+)(?:['’]s)?$/u

/** "On 4 January, first run of the year", but "On 4 January, Petra shut her door". */
export function inSentence(name: string, content: string): string {
  const [first = ''] = name.split(/\s/, 1)
  const [word = ''] = wordsOf(first)
  const isProper = isFirstName(word) || ALWAYS_CAPITAL.test(first) || stands(first, content)
  // Every German noun has a capital, so only what stands small elsewhere is written small.
  const isNoun = languageOf(content) === 'de' && !content.includes(` ${first.toLowerCase()} `)
  return isProper || isNoun ? name : name.charAt(0).toLowerCase() + name.slice(1)
}

/** With its capital in the middle of a sentence. */
const stands = (word: string, text: string) => {
  const at = text.indexOf(` ${word}`)
  return at > 0 && /[\p{Ll},]/u.test(text[at - 1] ?? '')
}
