import { type LabelWords, labelWords } from '../words/events.ts'
import { signsIn } from '../words/signs.ts'
import { timesOfDay } from '../words/turns.ts'
import { isNameOfTime } from './dates.ts'
import { type Language, languageOf } from './language.ts'
import { read } from './passage.ts'
import { peopleIn } from './people.ts'
import { capitalized, cutAtWord, wordsOf } from './text.ts'

const MOST_WORDS = 6
const MOST_LETTERS = 60
const MOST_CHINESE_LETTERS = 14
const LONGEST = 90
/** Of a sentence without end, the rest can't matter for its name. */
const ENOUGH = 300
/** A moment is named by what stands near its start. */
const SENTENCES = 5

export interface Name {
  name: string
  /** The place of the sentence that it was taken from. */
  at: number
}

/** A short label in the writer's own words: "First piano lesson with Marta". */
export function nameOf(sentences: string[]): Name {
  const language = languageOf(sentences.join(' '))
  const candidates = sentences.slice(0, SENTENCES).flatMap((sentence, at) => {
    if (isWhen(sentence)) return []
    const bare = withoutTime(sentence.slice(0, ENOUGH))
      .replace(/["“”„«»「」]/g, '')
      // "Met Tom (the one from work) for lunch"
      .replace(/ ?\([^)]*\)/g, '')
      .replace(/\b(Mrs?|Ms|Dr|Prof)\./g, '$1')
      // "Grateful for: the sun"
      .replace(/(?<= (?:for|to|of|für|pour)):( [^,;]*).*/, '$1')
    return clausesOf(bare).map((clause, place) => {
      const { label, worth } = labelOf(clause, language)
      return { label, at, worth: worth - 2.5 * at - place }
    })
  })
  const [best] = candidates.sort((a, b) => b.worth - a.worth)
  const name = best?.label || sentences[0]?.slice(0, 40) || 'A note'
  return { name: cutAtWord(capitalized(name), LONGEST), at: best?.at ?? 0 }
}

/** A heading names what stands under it, unless it only says when. */
export const nameOfHeading = (heading: string) => (isWhen(heading) ? null : cutAtWord(heading, LONGEST))

/** "18:00 football practice", "7 am: alarm" */
export const withoutTime = (text: string) =>
  text.replace(
    /^(?:\d{1,2}[:.]\d\d|\d{1,2}(?= ?(?:am|pm|uhr|h)\b))(?: ?[–-] ?\d{1,2}(?:[:.]\d\d)?)?(?: ?(?:am|pm|uhr|h)\b)?:? +/i,
    '',
  )

/** "Monday", "4 January" and "Evening". */
function isWhen(text: string): boolean {
  const words = wordsOf(text)
  return words.length > 0 && words.every((word) => isNameOfTime(word) || timesOfDay.has(word) || /^\d+$/.test(word))
}

/** "With Tom and his sister" and "Ben and I" are no ends, "with Tom and went home" and "soup and Ben slept" are. */
const AND = '(?<!^(?:(?:[Mm]y|[Oo]ur|[Mm]eine?|[Uu]nsere?|[Mm]on|[Mm]a) )?\\p{L}+) (?:and|und|et) '
const ENDING_AND = [
  `(?<!(?:with|of|to|mit|von|avec|de) \\p{L}+)${AND}`,
  `${AND}(?!\\p{Lu}|(?:her|his|my|our|their|the|seine[mnr]?|ihre[mnr]?|meine[mnr]?|sa|son|ses|ma|mon|mes) )`,
]
const END_OF_CLAUSE = new RegExp(
  [
    '(?<! (?:says|said|sagte?|meinte?|glaube|denke|hoffe))(?:[,:;!?…—–()]|(?<!\\b\\d{1,2})\\.)+(?=\\s|$)(?! (?:dass|ob|czy|że) )',
    '[，。！？；：]',
    ' (?:but|while|because|when|where|who|which|so that|aber|mais|parce que|quand) ',
    ...ENDING_AND,
  ].join('|'),
  'u',
)

function clausesOf(sentence: string): string[] {
  const points = sentence.split('; ')
  if (points.length > 1 && !/[:：](?:\s|$)/.test(sentence)) return [labelOfList(points)]
  // "Gym, work, bed"
  const whole = sentence.replace(/[.!?…。！？\s]+$/, '')
  if (whole.length < 40 && !whole.includes('，') && whole.split(', ').every((part) => part.split(' ').length <= 2))
    return [whole]
  return whole
    .split(END_OF_CLAUSE)
    .map((clause) => clause.trim())
    .filter(Boolean)
    .slice(0, 2)
}

/** As many points as make a label, without times and what stands in brackets. */
function labelOfList(points: string[]): string {
  const [first = '', ...more] = points
    .map((point) => point.replace(/ ?(?:\([^)]*\)|\d{1,2}[:.]\d\d)/g, '').replace(/^[\s,]+|\s+$/g, ''))
    .filter(Boolean)
  return more.reduce((label, point) => {
    const longer = `${label}, ${point}`
    return longer.split(' ').length <= MOST_WORDS && label.length < 40 ? longer : label
  }, first)
}

function labelOf(clause: string, language: Language): { label: string; worth: number } {
  if (language === 'zh') return { label: chineseLabel(clause), worth: aboutSomething(clause) }
  const words = labelWords[language]
  const event = eventIn(clause, words)
  const label = event ?? shortened(withoutOpeners(clause, words), words)
  const isLoose = words.loose.test(label) ? (SOMEBODY.test(label) ? -2 : -4) : 0
  const isThin = label.includes(' ') || words.event.test(label) || read(label).pursuits.size > 0 ? 0 : -3
  return { label, worth: (event ? 2 : 0) + isLoose + isThin + aboutSomething(clause) }
}

/** "She smiled" still says more than "It was fine". */
const SOMEBODY = /^(?:he|she|they|er|sie|ils?|elles?)\b/i

function aboutSomething(clause: string): number {
  const signs = signsIn(clause)
  const isTurn = signs.has('birthOrDeath') ? 5 : signs.has('milestone') || signs.has('ending') ? 2 : 0
  return (peopleIn(clause).length > 0 ? 2 : 0) + (read(clause).pursuits.size > 0 ? 2 : 0) + isTurn
}

function withoutOpeners(clause: string, { openers }: LabelWords): string {
  let label = clause
  for (let shorter = label.replace(openers, ''); shorter && shorter !== label; shorter = label.replace(openers, '')) {
    label = shorter
  }
  return label
}

/** Then its name alone would tell the contrary. */
const CALLED_OFF =
  /(?<!\p{L})(?:cancel\p{L}*|called off|missed|skipped|postponed|abgesagt|ausgefallen|verpasst|verschoben|annul\p{L}*|raté)(?!\p{L})/iu

/** "We celebrated Tom's birthday at the Thai place" is about "Tom's birthday at the Thai place". */
function eventIn(clause: string, words: LabelWords): string | null {
  const groups = clause.match(words.event)?.groups
  if (!groups) return null
  const { lead = '', event = '', rest = '' } = groups
  // "had to run", "they call"
  if (words.verbal.test(lead) || CALLED_OFF.test(clause)) return null
  const before = lead.trim().split(/\s+/)
  const leading: string[] = []
  while (before.length > 0 && leading.length < 3 && !words.before.has(before.at(-1)?.toLowerCase() ?? '')) {
    leading.unshift(before.pop() ?? '')
  }
  // "Emma had her first lesson" is not the writer's.
  if (namesSomebody(before.join(' '))) return null
  // "funeral of my grandmother"
  const whose = rest.match(/^ of my (\p{L}+)$/u)?.[1]
  const label = whose ? `${whose}'s ${event}` : [...leading, event].join(' ').trim() + rest
  return label.includes(' ') ? shortened(label, words) : null
}

const namesSomebody = (text: string) =>
  peopleIn(text).length > 0 || [...read(text).pursuits].some(({ type }) => type === 'RELATIONSHIP')

const ARTICLE = /^(?:an?|the|my|our|his|her|their|der|die|das|den|dem|eine?[mnr]?|meine?[mnr]?|l[ea]s?|une?|m[ao]n?)$/i

/** A moment has its date beside it. */
const TODAY = / (?:today|tonight|heute|aujourd['’]hui)(?! (?:nacht|morgen|früh|mittag|nachmittag|abend)|['’\p{L}])/giu

/** Little words don't count. A longer clause is cut before one of them, and none may stand at the end then. */
function shortened(label: string, { weak }: LabelWords): string {
  const words = label.replace(TODAY, '').split(/\s+/)
  const isLittle = (word = '') => weak.has(word.toLowerCase())
  let letters = 0
  let telling = 0
  const end = words.findIndex((word) => {
    letters += word.length + 1
    if (!isLittle(word)) telling++
    return telling > MOST_WORDS || letters > MOST_LETTERS
  })
  if (end > 0) {
    words.length = end
    const link = words.findLastIndex((word) => isLittle(word) && !ARTICLE.test(word))
    if (link > 2) words.length = link
    while (words.length > 1 && isLittle(words.at(-1))) words.pop()
  }
  return words.join(' ')
}

const chineseLabel = (clause: string) => {
  const label = clause.replace(
    /^(?:今天|昨天|早上|上午|中午|下午|晚上|然后|后来|终于|我(?!们?的)们?|又|去?上了|去了|有)+/,
    '',
  )
  return (label.length > 1 ? label : clause).slice(0, MOST_CHINESE_LETTERS)
}
