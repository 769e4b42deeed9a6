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
 * Only this many characters of a sentence are searched for a name. A text without full stops is a single long sentence,
 * and its beginning is enough.
 */
const MAX_SENTENCE_LENGTH = 300
/** Only this many sentences are searched for a name. The first ones usually say what a moment is about. */
const MAX_SENTENCES = 5

export interface MomentName {
  name: string
  /** Index of the sentence that contains the name. */
  sentenceIndex: number
}

/** Returns a short name for a moment in the writer's own words, such as "First piano lesson with Marta". */
export function findMomentName(sentences: string[]): MomentName {
  const language = detectLanguage(sentences.join(' '))
  const candidates = sentences.slice(0, MAX_SENTENCES).flatMap((sentence, sentenceIndex) => {
    if (isOnlyDateOrTime(sentence)) return []
    return selectTextsForLabel(removeDetails(sentence)).map((text, textIndex) => {
      const { label, score } = createLabel(text, language)
      // Prefer a label from the beginning of the text.
      return { label, sentenceIndex, score: score - 2.5 * sentenceIndex - textIndex }
    })
  })
  const [best] = candidates.sort((a, b) => b.score - a.score)
  const name = best?.label || sentences[0]?.slice(0, 40) || 'A note'
  return { name: truncateAtWord(capitalize(name), MAX_NAME_LENGTH), sentenceIndex: best?.sentenceIndex ?? 0 }
}

const QUOTATION_MARKS = /["“”„«»「」]/g
const TEXT_IN_BRACKETS = / ?\([^)]*\)/g
const ABBREVIATED_TITLE = /\b(Mrs?|Ms|Dr|Prof)\./g
const LIST_AFTER_COLON = /(?<= (?:for|to|of|für|pour)):( [^,;]*).*/

const removeDetails = (sentence: string) =>
  removeLeadingTime(sentence.slice(0, MAX_SENTENCE_LENGTH))
    .replace(QUOTATION_MARKS, '')
    // Change "Met Tom (the one from work) for lunch" to "Met Tom for lunch".
    .replace(TEXT_IN_BRACKETS, '')
    .replace(ABBREVIATED_TITLE, '$1')
    // Keep only the first item of the list in "Grateful for: the sun, a seat on the train".
    .replace(LIST_AFTER_COLON, '$1')

/** Returns a moment's name from the heading above it, or null if the heading is only a date or a time. */
export const nameFromHeading = (heading: string) =>
  isOnlyDateOrTime(heading) ? null : truncateAtWord(heading, MAX_NAME_LENGTH)

const TIME_UNIT = ' ?(?:am|pm|uhr|h)\\b'
const START_TIME = `(?:\\d{1,2}[:.]\\d\\d|\\d{1,2}(?=${TIME_UNIT}))`
const END_TIME = ' ?[–-] ?\\d{1,2}(?:[:.]\\d\\d)?'
const LEADING_TIME = new RegExp(`^${START_TIME}(?:${END_TIME})?(?:${TIME_UNIT})?:? +`, 'i')

/** Removes a time at the beginning of a text, as in "18:00 football practice" and "7 am: alarm". */
export const removeLeadingTime = (text: string) => text.replace(LEADING_TIME, '')

/** Returns whether a text is only a date or a time, such as "Monday", "4 January" or "Evening". */
export function isOnlyDateOrTime(text: string): boolean {
  const words = normalizedWords(text)
  return words.length > 0 && words.every((word) => isDateWord(word) || timesOfDay.has(word) || /^\d+$/.test(word))
}

const MY = '(?:[Mm]y|[Oo]ur|[Mm]eine?|[Uu]nsere?|[Mm]on|[Mm]a)'
/**
 * Matches "and", "und" or "et", unless it joins two people at the beginning of a sentence: "Ben and I", "My sister and
 * I".
 */
const AND = `(?<!^(?:${MY} )?\\p{L}+) (?:and|und|et) `
/** These patterns match an "and" that begins another clause, but not the one in "I ate with Tom and his sister". */
const AND_BETWEEN_CLAUSES = [
  // Matches the "and" in "I ate soup and Ben slept".
  `(?<!(?:with|of|to|mit|von|avec|de) \\p{L}+)${AND}`,
  // Matches the "and" in "I ate with Tom and went home".
  `${AND}(?!\\p{Lu}|(?:her|his|my|our|their|the|seine[mnr]?|ihre[mnr]?|meine[mnr]?|sa|son|ses|ma|mon|mes) )`,
]
/**
 * Matches punctuation at the end of a clause. It doesn't match in "Tom said: …", in "Ich glaube, dass …", or after a
 * number.
 */
const PUNCTUATION = [
  '(?<! (?:says|said|sagte?|meinte?|glaube|denke|hoffe))',
  '(?:[,:;!?…—–()]|(?<!\\b\\d{1,2})\\.)+(?=\\s|$)',
  '(?! (?:dass|ob|czy|że) )',
].join('')
const CONJUNCTION = ' (?:but|while|because|when|where|who|which|so that|aber|mais|parce que|quand) '
const END_OF_CLAUSE = new RegExp([PUNCTUATION, '[，。！？；：]', CONJUNCTION, ...AND_BETWEEN_CLAUSES].join('|'), 'u')

/** Returns the texts that could become a label: the first two clauses, or a single text if the sentence is a list. */
function selectTextsForLabel(sentence: string): string[] {
  const items = sentence.split('; ')
  const hasColon = /[:：](?:\s|$)/.test(sentence)
  const isListOfEvents = items.length > 1 && !hasColon
  if (isListOfEvents) return [createListLabel(items)]

  const withoutEnd = sentence.replace(/[.!?…。！？\s]+$/, '')
  if (isListOfWords(withoutEnd)) return [withoutEnd]
  return splitIntoClauses(withoutEnd).slice(0, 2)
}

function splitIntoClauses(sentence: string): string[] {
  const clauses = sentence.split(END_OF_CLAUSE).map((clause) => clause.trim())
  return clauses.filter(Boolean)
}

/** Returns whether a sentence is a short list such as "Gym, work, bed". */
const isListOfWords = (sentence: string) =>
  sentence.length < 40 && !sentence.includes('，') && sentence.split(', ').every((item) => item.split(' ').length <= 2)

const TEXT_IN_BRACKETS_OR_TIME = / ?(?:\([^)]*\)|\d{1,2}[:.]\d\d)/g
/** When the label of a list has this length, no more items are added to it. */
const FULL_LIST_LABEL_LENGTH = 40

/** Creates a label from the first items of a list. Leaves out times and text in brackets. */
function createListLabel(items: string[]): string {
  const [firstItem = '', ...otherItems] = items.map(removeBracketsAndTimes).filter(Boolean)
  let label = firstItem
  for (const item of otherItems) {
    const longerLabel = `${label}, ${item}`
    const hasFewWords = longerLabel.split(' ').length <= MAX_WORDS
    if (hasFewWords && label.length < FULL_LIST_LABEL_LENGTH) label = longerLabel
  }
  return label
}

function removeBracketsAndTimes(item: string): string {
  const text = item.replace(TEXT_IN_BRACKETS_OR_TIME, '')
  return text.replace(/^[\s,]+/, '').trimEnd()
}

/** Returns a label for a clause, and a score. The score says how well the label describes the moment. */
function createLabel(clause: string, language: Language): { label: string; score: number } {
  if (language === 'zh') return { label: createChineseLabel(clause), score: scoreClauseImportance(clause) }
  const rules = labelRules[language]
  const eventLabel = findEventLabel(clause, rules)
  const label = eventLabel ?? shortenLabel(removeOpeners(clause, rules), rules)
  return { label, score: (eventLabel ? 2 : 0) + scoreClauseImportance(clause) - scoreVagueness(label, rules) }
}

const PERSON_PRONOUN = /^(?:he|she|they|er|sie|ils?|elles?)\b/i

function scoreVagueness(label: string, rules: LabelRules): number {
  const isSingleWord = !label.includes(' ') && !rules.event.test(label) && analyzeText(label).topics.size === 0
  let score = isSingleWord ? 3 : 0
  // "She smiled" is vague, but better than "It was fine".
  if (rules.vagueStart.test(label)) score += PERSON_PRONOUN.test(label) ? 2 : 4
  return score
}

function scoreClauseImportance(clause: string): number {
  const tags = findEventTags(clause)
  let score = 0
  if (findPeople(clause).length > 0) score += 2
  if (analyzeText(clause).topics.size > 0) score += 2
  if (tags.has('birthOrDeath')) score += 5
  else if (tags.has('milestone') || tags.has('ending')) score += 2
  return score
}

/**
 * Removes the words at the beginning of a clause that aren't needed in a label: "Yesterday I had a long call" becomes
 * "long call".
 */
function removeOpeners(clause: string, rules: LabelRules): string {
  const shorterClause = clause.replace(rules.openers, '')
  if (!shorterClause || shorterClause === clause) return clause
  return removeOpeners(shorterClause, rules)
}

/**
 * Matches words that say that an event didn't happen. For "Tom's birthday was cancelled", the label "Tom's birthday"
 * would be wrong.
 */
const CANCELLED =
  /(?<!\p{L})(?:cancel\p{L}*|called off|missed|skipped|postponed|abgesagt|ausgefallen|verpasst|verschoben|annul\p{L}*|raté)(?!\p{L})/iu

/**
 * Returns the event in a clause, with the people and the place: "Tom's birthday at the Thai place" for "We celebrated
 * Tom's birthday at the Thai place". Returns null if there is no event.
 */
function findEventLabel(clause: string, rules: LabelRules): string | null {
  const { textBefore = '', event = '', peopleAndPlace = '' } = clause.match(rules.event)?.groups ?? {}
  if (!event || CANCELLED.test(clause)) return null
  // In "had to run" and "they call", the words "run" and "call" are verbs and no events.
  const isVerb = rules.beforeVerb.test(textBefore)
  if (isVerb) return null

  const wordsBefore = textBefore.trim().split(/\s+/)
  const nameWords = findEventNameWords(wordsBefore, rules)
  const otherWords = wordsBefore.slice(0, wordsBefore.length - nameWords.length)
  // In "Emma had her first lesson", the event isn't the writer's own.
  if (mentionsPerson(otherWords.join(' '))) return null

  const eventName = [...nameWords, event].join(' ').trim()
  const label = createPossessiveLabel(event, peopleAndPlace) ?? eventName + peopleAndPlace
  const hasSeveralWords = label.includes(' ')
  return hasSeveralWords ? shortenLabel(label, rules) : null
}

/** Returns "grandmother's funeral" for "funeral of my grandmother", and null for other events. */
function createPossessiveLabel(event: string, peopleAndPlace: string): string | null {
  const [, owner] = peopleAndPlace.match(/^ of my (\p{L}+)$/u) ?? []
  return owner ? `${owner}'s ${event}` : null
}

/** Returns up to three words before an event that are part of its name, such as "first piano" before "lesson". */
function findEventNameWords(wordsBefore: string[], { neverBeforeEvent }: LabelRules): string[] {
  const lastWords = wordsBefore.slice(-3)
  const lastOtherWord = lastWords.findLastIndex((word) => neverBeforeEvent.has(word.toLowerCase()))
  return lastWords.slice(lastOtherWord + 1)
}

const mentionsPerson = (text: string) =>
  findPeople(text).length > 0 || [...analyzeText(text).topics].some(({ type }) => type === 'RELATIONSHIP')

const ARTICLE = /^(?:an?|the|my|our|his|her|their|der|die|das|den|dem|eine?[mnr]?|meine?[mnr]?|l[ea]s?|une?|m[ao]n?)$/i

/** Matches "today" within a label. The word is removed, because the date is shown next to the label. */
const TODAY = / (?:today|tonight|heute|aujourd['’]hui)(?! (?:nacht|morgen|früh|mittag|nachmittag|abend)|['’\p{L}])/giu

const isCommonWord = (word: string, { neverAtEnd }: LabelRules) => neverAtEnd.has(word.toLowerCase())

/** Shortens a label to a few words, not counting common words such as "the" and "of". */
function shortenLabel(label: string, rules: LabelRules): string {
  const words = label.replace(TODAY, '').split(/\s+/)
  const isTooLong = (start: string[]) => {
    const importantWords = start.filter((word) => !isCommonWord(word, rules))
    return importantWords.length > MAX_WORDS || start.join(' ').length >= MAX_LABEL_LENGTH
  }
  const end = words.findIndex((_word, index) => isTooLong(words.slice(0, index + 1)))
  if (end <= 0) return words.join(' ')
  const wholePhrases = removeLastPhrase(words.slice(0, end), rules)
  return removeCommonWordsAtEnd(wholePhrases, rules).join(' ')
}

/**
 * Removes the last preposition and the words after it, because the label may have been cut off in the middle of that
 * phrase. Does nothing if fewer than three words would remain.
 */
function removeLastPhrase(words: string[], rules: LabelRules): string[] {
  const lastPreposition = words.findLastIndex((word) => isCommonWord(word, rules) && !ARTICLE.test(word))
  return lastPreposition > 2 ? words.slice(0, lastPreposition) : words
}

function removeCommonWordsAtEnd(words: string[], rules: LabelRules): string[] {
  const lastImportantWord = words.findLastIndex((word) => !isCommonWord(word, rules))
  return words.slice(0, Math.max(1, lastImportantWord + 1))
}

const CHINESE_OPENERS = /^(?:今天|昨天|早上|上午|中午|下午|晚上|然后|后来|终于|我(?!们?的)们?|又|去?上了|去了|有)+/

function createChineseLabel(clause: string): string {
  const label = clause.replace(CHINESE_OPENERS, '')
  return (label.length > 1 ? label : clause).slice(0, MAX_CHINESE_CHARACTERS)
}
