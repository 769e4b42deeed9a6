import type { ChapterFigure, ChapterTimelineItem } from '#shared/chapter-document.ts'
import type { DayKey } from '#shared/day-key.ts'
import { writeWords } from '#shared/markdown/write-words.ts'
import { type ChatBody, messageText } from '../kinds.ts'
import { detectLanguage, type Language } from '../reading/language.ts'
import { capitalize, joinSentences } from '../reading/text.ts'
import { formatList, formatLongDate, type Phrases, phrasesFor, withArticle } from '../words/phrases.ts'
import {
  type ChapterSources,
  findThemes,
  type Moment,
  readMoments,
  type Theme,
  type Themes,
  wordsOfWriter,
} from './chapter-sources.ts'

/**
 * Writes a chapter with one scene for each important thread of the month. Everything personal in it is quoted from the
 * journal.
 */

const MOST_SCENES = 5
const MOST_IMAGES = 12
/** Maximum number of moments in the paragraphs of a scene. */
const MOST_TOLD = 6
const IN_PARAGRAPH = 2
const LONGEST_QUOTE = 220

interface Scene {
  title: string
  theme?: Theme
  moments: Moment[]
}

export function answerChapter({ messages, response_format }: ChatBody) {
  const text = messageText(messages.findLast(({ role }) => role === 'user'))
  const [, json = ''] = text.match(/<synthesis_sources>\s*([\s\S]*?)\s*<\/synthesis_sources>/) ?? []
  const sources: ChapterSources = JSON.parse(json)
  const moments = readMoments(sources)
  const language = detectLanguage(moments.map((moment) => moment.text).join('\n'))
  const found = findThemes(sources, moments)
  const scenes = planScenes(found, fewestScenes(response_format), language)

  return {
    version: 1,
    title: titleOf(found.themes, moments, language),
    summary: summaryOf(sources, found, moments, language),
    scenes: writeScenes(scenes, language),
  }
}

/** Returns the minimum number of scenes, which the program defines in the JSON schema of the answer. */
function fewestScenes(format: ChatBody['response_format']): number {
  const schema = format?.json_schema.schema as { properties?: { scenes?: { minItems?: number } } } | undefined
  return schema?.properties?.scenes?.minItems ?? 1
}

function planScenes({ themes, minor, others }: Themes, fewest: number, language: Language): Scene[] {
  const { otherDays } = phrasesFor(language)
  const scenes: Scene[] = themes
    .filter((theme) => theme.moments.length > 1)
    .map((theme) => ({ title: capitalize(theme.name), theme, moments: theme.moments }))
  const told = new Set(scenes.flatMap((scene) => scene.moments))
  const rest = [...themes.flatMap((theme) => theme.moments), ...others].filter((moment) => !told.has(moment))
  // A single remaining moment gets no scene of its own.
  if (rest.length > 1 || scenes.length < fewest) {
    const moments = rest.sort((a, b) => a.date.localeCompare(b.date))
    const named = moments.filter((moment) => minor.some((theme) => theme.moments.includes(moment)))
    const title =
      named.length * 2 > moments.length ? namesIn(minor, language) : moments.length < 3 && weightiest(moments)?.name
    if (moments.length > 0) scenes.push({ title: capitalize(title || otherDays), moments })
  }
  while (scenes.length < Math.min(fewest, MOST_SCENES)) splitLargest(scenes, otherDays)
  return scenes
}

const weightiest = (moments: Moment[]) =>
  moments
    .filter(({ name }) => name)
    .reduce<Moment | undefined>((a, b) => (a && a.weight >= b.weight ? a : b), undefined)

/** Splits the largest scene into two. If the scene has only one moment, each half gets half of its sentences. */
function splitLargest(scenes: Scene[], otherDays: string) {
  const largest = scenes.reduce((a, b) => (b.moments.length > a.moments.length ? b : a))
  const [only, another] = largest.moments
  const parts = only && !another && only.sentences.length > 1 ? partsOf(only) : largest.moments
  const half = Math.ceil(parts.length / 2)
  const later = parts.slice(parts.length === 1 ? 0 : half)
  if (parts.length > 1) largest.moments = parts.slice(0, half)
  scenes.splice(scenes.indexOf(largest) + 1, 0, { title: weightiest(later)?.name ?? otherDays, moments: later })
}

function partsOf(moment: Moment): Moment[] {
  const half = Math.ceil(moment.sentences.length / 2)
  return [moment.sentences.slice(0, half), moment.sentences.slice(half)].map((sentences) => ({
    ...moment,
    sentences,
    quote: null,
  }))
}

const namesIn = (themes: { name: string }[], language: Language) =>
  formatList(
    themes.map(({ name }) => withArticle(name, language)),
    language,
  )

function titleOf(themes: Theme[], moments: Moment[], language: Language): string {
  return capitalize(namesIn(themes.slice(0, 3), language) || weightiest(moments)?.name || phrasesFor(language).month)
}

function summaryOf({ statistics }: ChapterSources, { themes, minor }: Themes, moments: Moment[], language: Language) {
  const { overview, minorThemes: beside, firstAndLastMoment: fromTo, quoteFromTheMiddle: amid } = phrasesFor(language)
  const named = moments.flatMap(({ name }) => name ?? [])
  const [first, last] = [named[0], named.at(-1)]
  const quote = weightiest(moments.slice(1, -1))?.quote
  const sentences = [
    overview(capitalize(namesIn(themes, language)), statistics.active_days),
    minor.length > 0 && beside(namesIn(minor, language)),
    first && last && first !== last && fromTo(first, last),
    quote && quote.length < LONGEST_QUOTE && amid(quote),
  ]
  return joinSentences(sentences.filter((sentence) => typeof sentence === 'string'))
}

/**
 * Writes the text of the scenes. The first scene with enough moments gets a timeline, the next one gets figures, and
 * each other scene gets a highlighted quote.
 */
function writeScenes(scenes: Scene[], language: Language) {
  let hasTimeline = false
  let hasFigures = false
  const shown = new Set<string>()
  return scenes.map(({ title, theme, moments }) => {
    const imageKeys = [...new Set(moments.flatMap(({ images }) => images))]
      .filter((key) => !shown.has(key))
      .slice(0, MOST_IMAGES)
    for (const key of imageKeys) shown.add(key)

    // If there are enough moments, the timeline only shows those that aren't in the paragraphs above it.
    const told = mostTelling(moments, hasTimeline ? MOST_TOLD : IN_PARAGRAPH)
    const untold = moments.filter((moment) => !told.has(moment))
    const timeline = hasTimeline ? null : (timelineOf(untold, language) ?? timelineOf(moments, language))
    hasTimeline ||= timeline !== null
    const figures = timeline || hasFigures ? null : figuresOf(theme, moments)
    hasFigures ||= figures !== null
    const pulled = timeline || figures ? null : pullQuoteIn(moments)
    return {
      sourceKeys: moments.map(({ key }) => key),
      imageKeys,
      type: 'narrative' as const,
      title,
      paragraphs: paragraphsOf(timeline ? told : mostTelling(moments, MOST_TOLD), pulled, language),
      pullQuote: pulled,
      figures,
      timeline,
    }
  })
}

/** Returns the most important moments, in their original order. */
function mostTelling(moments: Moment[], most: number): Set<Moment> {
  const chosen = new Set(moments.toSorted((a, b) => b.weight - a.weight).slice(0, most))
  return new Set(moments.filter((moment) => chosen.has(moment)))
}

/** Writes paragraphs that give the date and name of each moment and quote the writer. */
function paragraphsOf(moments: Set<Moment>, pulled: string | null, language: Language): string[] {
  const phrases = phrasesFor(language)
  const sentences: string[] = []
  let before: DayKey | undefined
  for (const moment of moments) {
    const { key, date, label } = moment
    const when = whenAfter(before, date, phrases, language)
    const what = label ? `${when}${phrases.comma}[${label}](citation:${key})` : `[${when}](citation:${key})`
    sentences.push(
      what + phrases.colon + phrases.quote(writeWords(wordsOfWriter(moment, LONGEST_QUOTE, pulled), 'heading')),
    )
    before = date
  }
  const paragraphs: string[] = []
  const size = Math.max(IN_PARAGRAPH, Math.ceil(sentences.length / 3))
  for (let at = 0; at < sentences.length; at += size) paragraphs.push(sentences.slice(at, at + size).join(' '))
  return paragraphs
}

function whenAfter(before: DayKey | undefined, date: DayKey, phrases: Phrases, language: Language): string {
  const days = before ? (Date.parse(date) - Date.parse(before)) / 86_400_000 : -1
  if (days === 0) return phrases.sameDay
  return days === 1 ? phrases.nextDay : phrases.onDate(formatLongDate(date, language, false))
}

const MOST_ITEMS = 7

function timelineOf(moments: Moment[], language: Language): { items: ChapterTimelineItem[] } | null {
  const { quote } = phrasesFor(language)
  const named = moments.filter(({ name }) => name)
  if (named.length < 3) return null
  const items = Array.from(mostTelling(named, MOST_ITEMS), (moment) => ({
    date: moment.date,
    title: moment.name?.slice(0, 120) ?? '',
    text: quote(wordsOfWriter(moment, LONGEST_QUOTE)),
    sourceKey: moment.key,
  }))
  return { items }
}

/** Matches an amount in a text, such as "12 km", "€20" or "45 minutes". */
const AMOUNT =
  /(?<![\p{L}\p{N}.,])(?:[€$£]\s?)?\d+(?:[.,:]\d+)*\s?(?:km|kilomet(?:re|er)s?|k|miles|m|kg|hours?|minutes?|Stunden?|Minuten?|Kilometer|heures?|minutes?|euros?|Euro|pounds|%|公里|小时|分钟)(?![\p{L}\p{N}])/u

function figuresOf(theme: Theme | undefined, moments: Moment[]): { items: ChapterFigure[] } | null {
  const items: ChapterFigure[] = []
  if (theme && theme.entryCount > 1) {
    const { key, name, entryCount } = theme
    items.push({
      kind: 'entry_count',
      value: String(entryCount),
      label: name.slice(0, 160),
      sourceKey: key,
      evidence: null,
    })
  }
  for (const { key, name, sentences } of moments) {
    const evidence = sentences.find((sentence) => AMOUNT.test(sentence) && sentence.length <= 500)
    const [value] = evidence?.match(AMOUNT) ?? []
    if (evidence && value && name && items.length < 3) {
      items.push({ kind: 'reported', value, label: withoutValue(name, value), sourceKey: key, evidence })
    }
  }
  return items.length > 0 ? { items } : null
}

/** Removes a value from its label, because the page shows the value next to the label. */
const withoutValue = (name: string, value: string) =>
  name
    .replace(value, '')
    .replace(/^[\s,]+|[\s,]+$|\s+(?=\s)/g, '')
    .slice(0, 160) || name

const pullQuoteIn = (moments: Moment[]) =>
  moments
    .filter(({ quote }) => quote && quote.length <= 320)
    .reduce<Moment | undefined>((a, b) => (a && a.weight >= b.weight ? a : b), undefined)?.quote ?? null
