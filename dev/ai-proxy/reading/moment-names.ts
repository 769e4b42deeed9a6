import { findEventTags } from '../words/event-tags.ts'
import { type LabelRules, labelRules } from '../words/label-rules.ts'
import { timesOfDay } from '../words/sentence-starts.ts'
import { analyzeText } from './analyzed-text.ts'
import { isDateWord } from './dates.ts'
import { detectLanguage, type Language } from './language.ts'
import { findPeople } from './people.ts'
import { capitalize, normalizedWords, truncateAtWord } from './text.ts'

const MAX_WORDS = 6
const MAX_LABEL_LENGTH = 60
const MAX_CHINESE_CHARACTERS = 14
const MAX_NAME_LENGTH = 90
/**
 * Only this many characters of a sentence are read. In a text without full stops, the rest can't matter for the name.
 */
const MAX_SENTENCE_LENGTH = 300
/** Only this many sentences are searched for a name. */
const MAX_SENTENCES = 5

export interface MomentName {
  name: string
  /** Index of the sentence that contains the name. */
  sentenceIndex: number
}

/** Returns a short name for a moment in the writer's own words, such as "First piano lesson with Marta". */
export function findMomentName(sentences: string[]): MomentName {
  const language = detectLanguage(sentences.join(' '))
  const candidates = sentences.slice(0, MAX_SENTENCES).flatMap((sentence, at) => {
    if (isOnlyDateOrTime(sentence)) return []
    const bare = removeLeadingTime(sentence.slice(0, MAX_SENTENCE_LENGTH))
      .replace(/["“”„«»「」]/g, '')
      // Remove text in brackets: "Met Tom (the one from work) for lunch".
      .replace(/ ?\([^)]*\)/g, '')
      .replace(/\b(Mrs?|Ms|Dr|Prof)\./g, '$1')
      // Keep only the first item of a list: "Grateful for: the sun, a seat on the train".
      .replace(/(?<= (?:for|to|of|für|pour)):( [^,;]*).*/, '$1')
    return splitIntoClauses(bare).map((clause, place) => {
      const { label, score: worth } = createLabel(clause, language)
      return { label, at, worth: worth - 2.5 * at - place }
    })
  })
  const [best] = candidates.sort((a, b) => b.worth - a.worth)
  const name = best?.label || sentences[0]?.slice(0, 40) || 'A note'
  return { name: truncateAtWord(capitalize(name), MAX_NAME_LENGTH), sentenceIndex: best?.at ?? 0 }
}

/** Returns a moment's name from the heading above it, or null if the heading is only a date or a time. */
export const nameFromHeading = (heading: string) =>
  isOnlyDateOrTime(heading) ? null : truncateAtWord(heading, MAX_NAME_LENGTH)

/** Removes a time at the beginning of a text, as in "18:00 football practice" and "7 am: alarm". */
export const removeLeadingTime = (text: string) =>
  text.replace(
    /^(?:\d{1,2}[:.]\d\d|\d{1,2}(?= ?(?:am|pm|uhr|h)\b))(?: ?[–-] ?\d{1,2}(?:[:.]\d\d)?)?(?: ?(?:am|pm|uhr|h)\b)?:? +/i,
    '',
  )

/** Returns whether a text is only a date or a time, such as "Monday", "4 January" or "Evening". */
function isOnlyDateOrTime(text: string): boolean {
  const words = normalizedWords(text)
  return words.length > 0 && words.every((word) => isDateWord(word) || timesOfDay.has(word) || /^\d+$/.test(word))
}

/**
 * Matches an "and" between two clauses, as in "with Tom and went home". It doesn't match in "with Tom and his sister".
 */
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

function splitIntoClauses(sentence: string): string[] {
  const points = sentence.split('; ')
  if (points.length > 1 && !/[:：](?:\s|$)/.test(sentence)) return [createListLabel(points)]
  // Keep a list of short items together: "Gym, work, bed".
  const whole = sentence.replace(/[.!?…。！？\s]+$/, '')
  if (whole.length < 40 && !whole.includes('，') && whole.split(', ').every((part) => part.split(' ').length <= 2))
    return [whole]
  return whole
    .split(END_OF_CLAUSE)
    .map((clause) => clause.trim())
    .filter(Boolean)
    .slice(0, 2)
}

/** Joins the first items of a list to a label. Leaves out times and text in brackets. */
function createListLabel(points: string[]): string {
  const [first = '', ...more] = points
    .map((point) => point.replace(/ ?(?:\([^)]*\)|\d{1,2}[:.]\d\d)/g, '').replace(/^[\s,]+|\s+$/g, ''))
    .filter(Boolean)
  return more.reduce((label, point) => {
    const longer = `${label}, ${point}`
    return longer.split(' ').length <= MAX_WORDS && label.length < 40 ? longer : label
  }, first)
}

function createLabel(clause: string, language: Language): { label: string; score: number } {
  if (language === 'zh') return { label: createChineseLabel(clause), score: scoreContent(clause) }
  const words = labelRules[language]
  const event = findEventLabel(clause, words)
  const label = event ?? shortenLabel(removeOpeners(clause, words), words)
  const isLoose = words.vagueStart.test(label) ? (PERSON_PRONOUN.test(label) ? -2 : -4) : 0
  const isThin = label.includes(' ') || words.event.test(label) || analyzeText(label).pursuits.size > 0 ? 0 : -3
  return { label, score: (event ? 2 : 0) + isLoose + isThin + scoreContent(clause) }
}

/** A label such as "She smiled" is vague, but better than "It was fine". */
const PERSON_PRONOUN = /^(?:he|she|they|er|sie|ils?|elles?)\b/i

function scoreContent(clause: string): number {
  const signs = findEventTags(clause)
  const isTurn = signs.has('birthOrDeath') ? 5 : signs.has('milestone') || signs.has('ending') ? 2 : 0
  return (findPeople(clause).length > 0 ? 2 : 0) + (analyzeText(clause).pursuits.size > 0 ? 2 : 0) + isTurn
}

function removeOpeners(clause: string, { openers }: LabelRules): string {
  let label = clause
  for (let shorter = label.replace(openers, ''); shorter && shorter !== label; shorter = label.replace(openers, '')) {
    label = shorter
  }
  return label
}

/** Matches words that say that an event didn't happen. The name of the event alone would then be wrong. */
const CANCELLED =
  /(?<!\p{L})(?:cancel\p{L}*|called off|missed|skipped|postponed|abgesagt|ausgefallen|verpasst|verschoben|annul\p{L}*|raté)(?!\p{L})/iu

/**
 * Returns the event in a clause, with the people and the place: "Tom's birthday at the Thai place" for "We celebrated
 * Tom's birthday at the Thai place". Returns null if there is no event.
 */
function findEventLabel(clause: string, words: LabelRules): string | null {
  const groups = clause.match(words.event)?.groups
  if (!groups) return null
  const { lead = '', event = '', rest = '' } = groups
  // In "had to run" and "they call", the words "run" and "call" are verbs and no events.
  if (words.beforeVerb.test(lead) || CANCELLED.test(clause)) return null
  const before = lead.trim().split(/\s+/)
  const leading: string[] = []
  while (before.length > 0 && leading.length < 3 && !words.neverBeforeEvent.has(before.at(-1)?.toLowerCase() ?? '')) {
    leading.unshift(before.pop() ?? '')
  }
  // In "Emma had her first lesson", the event isn't the writer's own.
  if (mentionsPerson(before.join(' '))) return null
  // Change "funeral of my grandmother" to "grandmother's funeral".
  const whose = rest.match(/^ of my (\p{L}+)$/u)?.[1]
  const label = whose ? `${whose}'s ${event}` : [...leading, event].join(' ').trim() + rest
  return label.includes(' ') ? shortenLabel(label, words) : null
}

const mentionsPerson = (text: string) =>
  findPeople(text).length > 0 || [...analyzeText(text).pursuits].some(({ type }) => type === 'RELATIONSHIP')

const ARTICLE = /^(?:an?|the|my|our|his|her|their|der|die|das|den|dem|eine?[mnr]?|meine?[mnr]?|l[ea]s?|une?|m[ao]n?)$/i

/** Matches "today" at the end of a label. It isn't needed, because the date is shown next to the name. */
const TODAY = / (?:today|tonight|heute|aujourd['’]hui)(?! (?:nacht|morgen|früh|mittag|nachmittag|abend)|['’\p{L}])/giu

/**
 * Shortens a label to a few words, not counting common words such as "the" and "of". If possible, it ends before a
 * preposition, so that no half phrase remains.
 */
function shortenLabel(label: string, { neverAtEnd: weak }: LabelRules): string {
  const words = label.replace(TODAY, '').split(/\s+/)
  const isLittle = (word = '') => weak.has(word.toLowerCase())
  let letters = 0
  let telling = 0
  const end = words.findIndex((word) => {
    letters += word.length + 1
    if (!isLittle(word)) telling++
    return telling > MAX_WORDS || letters > MAX_LABEL_LENGTH
  })
  if (end > 0) {
    words.length = end
    const link = words.findLastIndex((word) => isLittle(word) && !ARTICLE.test(word))
    if (link > 2) words.length = link
    while (words.length > 1 && isLittle(words.at(-1))) words.pop()
  }
  return words.join(' ')
}

const createChineseLabel = (clause: string) => {
  const label = clause.replace(
    /^(?:今天|昨天|早上|上午|中午|下午|晚上|然后|后来|终于|我(?!们?的)们?|又|去?上了|去了|有)+/,
    '',
  )
  return (label.length > 1 ? label : clause).slice(0, MAX_CHINESE_CHARACTERS)
}
