import type { ChapterFigure, ChapterTimelineItem } from '#shared/chapter-document.ts'
import type { DayKey } from '#shared/day-key.ts'
import { inlineToMarkdown } from '#shared/markdown/inline-to-markdown.ts'
import { detectLanguage, type Language } from '../reading/language.ts'
import { capitalize, joinSentences } from '../reading/text.ts'
import { type ChatBody, lastUserText } from '../requests.ts'
import { formatDayAndMonth, formatList, phrasesFor, withArticle } from '../words/phrases.ts'
import {
  type ChapterMoment,
  type ChapterSources,
  findThemes,
  quoteMoment,
  type Theme,
  type Themes,
  toChapterMoments,
} from './chapter-sources.ts'

/**
 * Writes a chapter, which is the story of a month. Each important person or subject (thread) of the month gets a scene.
 * The chapter invents nothing about the writer's life, but quotes the journal.
 */

const MAX_SCENES = 5
const MAX_IMAGES_PER_SCENE = 12
const MAX_MOMENTS_IN_TEXT = 6
/** Number of moments in the text of a scene that also has a timeline. */
const MOMENTS_BESIDE_TIMELINE = 2
const MAX_QUOTATION_LENGTH = 220

interface Scene {
  title: string
  theme?: Theme
  moments: ChapterMoment[]
}

export function answerChapter(body: ChatBody) {
  const [, json = ''] = lastUserText(body).match(/<synthesis_sources>\s*([\s\S]*?)\s*<\/synthesis_sources>/) ?? []
  const sources: ChapterSources = JSON.parse(json)
  const moments = toChapterMoments(sources)
  const language = detectLanguage(moments.map((moment) => moment.text).join('\n'))
  const themes = findThemes(sources, moments)
  const scenes = planScenes(themes, requiredSceneCount(body), language)

  return {
    version: 1,
    title: writeTitle(themes, moments, language),
    summary: writeSummary(sources, themes, moments, language),
    scenes: writeScenes(scenes, language),
  }
}

/** Returns how many scenes the chapter needs at least. The JSON schema for the answer contains this number. */
function requiredSceneCount({ response_format }: ChatBody): number {
  const schema = response_format?.json_schema.schema as { properties?: { scenes?: { minItems?: number } } } | undefined
  return schema?.properties?.scenes?.minItems ?? 1
}

/** Plans one scene for each theme, and one for the remaining moments. */
function planScenes({ themes, minorThemes, otherMoments }: Themes, minScenes: number, language: Language): Scene[] {
  const scenes: Scene[] = themes
    .filter((theme) => theme.moments.length > 1)
    .map((theme) => ({ title: capitalize(theme.name), theme, moments: theme.moments }))
  const usedMoments = new Set(scenes.flatMap((scene) => scene.moments))
  const remaining = [...themes.flatMap((theme) => theme.moments), ...otherMoments]
    .filter((moment) => !usedMoments.has(moment))
    .sort((a, b) => a.date.localeCompare(b.date))

  const needsMoreScenes = scenes.length < minScenes
  // A single remaining moment only gets a scene of its own if there are too few scenes.
  if (remaining.length > 1 || (remaining.length === 1 && needsMoreScenes)) {
    scenes.push({ title: capitalize(nameRemainingScene(remaining, minorThemes, language)), moments: remaining })
  }
  while (scenes.length < Math.min(minScenes, MAX_SCENES)) splitLargestScene(scenes, language)
  return scenes
}

/** Returns a title for the scene with the remaining moments: their themes, their main moment, or "Other days". */
function nameRemainingScene(moments: ChapterMoment[], minorThemes: Theme[], language: Language): string {
  const withMinorTheme = moments.filter((moment) => minorThemes.some((theme) => theme.moments.includes(moment)))
  if (withMinorTheme.length > moments.length / 2) return joinThemeNames(minorThemes, language)
  const name = moments.length < 3 ? findMainMoment(moments)?.name : null
  return name ?? phrasesFor(language).otherDays
}

const findMainMoment = (moments: ChapterMoment[]): ChapterMoment | undefined =>
  sortByImportance(moments.filter(({ name }) => name))[0]

const sortByImportance = (moments: ChapterMoment[]) => moments.toSorted((a, b) => b.importance - a.importance)

function splitLargestScene(scenes: Scene[], language: Language): void {
  const largest = scenes.reduce((a, b) => (b.moments.length > a.moments.length ? b : a))
  const [earlierMoments, laterMoments] = splitInHalf(largest.moments)
  largest.moments = earlierMoments
  const title = findMainMoment(laterMoments)?.name ?? phrasesFor(language).otherDays
  scenes.splice(scenes.indexOf(largest) + 1, 0, { title, moments: laterMoments })
}

/** Splits a list of moments. If there is only one, each half gets half of its sentences. */
function splitInHalf(moments: ChapterMoment[]): [ChapterMoment[], ChapterMoment[]] {
  const [firstMoment, secondMoment] = moments
  if (firstMoment && !secondMoment) return splitSentences(firstMoment)
  const half = Math.ceil(moments.length / 2)
  return [moments.slice(0, half), moments.slice(half)]
}

/**
 * Splits a moment into two halves between its sentences. If it has only one sentence, both halves contain the whole
 * moment.
 */
function splitSentences(moment: ChapterMoment): [ChapterMoment[], ChapterMoment[]] {
  const { sentences } = moment
  if (sentences.length <= 1) return [[moment], [moment]]
  const half = Math.ceil(sentences.length / 2)
  return [
    [{ ...moment, sentences: sentences.slice(0, half), quote: null }],
    [{ ...moment, sentences: sentences.slice(half), quote: null }],
  ]
}

function joinThemeNames(themes: Theme[], language: Language): string {
  const names = themes.map(({ name }) => withArticle(name, language))
  return formatList(names, language)
}

function writeTitle({ themes }: Themes, moments: ChapterMoment[], language: Language): string {
  const themeNames = joinThemeNames(themes.slice(0, 3), language)
  return capitalize(themeNames || findMainMoment(moments)?.name || phrasesFor(language).month)
}

function writeSummary(
  { statistics }: ChapterSources,
  { themes, minorThemes }: Themes,
  moments: ChapterMoment[],
  language: Language,
): string {
  const phrases = phrasesFor(language)
  const sentences = [phrases.overview(capitalize(joinThemeNames(themes, language)), statistics.active_days)]
  if (minorThemes.length > 0) sentences.push(phrases.minorThemes(joinThemeNames(minorThemes, language)))

  const names = moments.flatMap(({ name }) => name ?? [])
  const [firstName, lastName] = [names[0], names.at(-1)]
  if (firstName && lastName && firstName !== lastName) sentences.push(phrases.firstAndLastMoment(firstName, lastName))

  const quote = findMainMoment(moments.slice(1, -1))?.quote
  if (quote && quote.length < MAX_QUOTATION_LENGTH) sentences.push(phrases.quoteFromTheMiddle(quote))
  return joinSentences(sentences)
}

function writeScenes(scenes: Scene[], language: Language) {
  const shownImages = new Set<string>()
  return addHighlights(scenes, language).map(({ title, moments, timeline, figures, pullQuote }) => {
    const momentsInText = selectMostImportant(moments, timeline ? MOMENTS_BESIDE_TIMELINE : MAX_MOMENTS_IN_TEXT)
    return {
      sourceKeys: moments.map(({ key }) => key),
      imageKeys: takeNewImages(moments, shownImages),
      type: 'narrative' as const,
      title,
      paragraphs: writeParagraphs(momentsInText, pullQuote, language),
      pullQuote,
      figures,
      timeline,
    }
  })
}

/**
 * A scene that shows a timeline, numbers (`figures`) or a highlighted quote beside its text. At most one of these
 * fields is set, and the others are null.
 */
interface HighlightedScene extends Scene {
  timeline: Timeline | null
  figures: NumberFigures | null
  pullQuote: string | null
}

/**
 * Chooses what each scene shows beside its text. One scene with enough moments gets a timeline, another one gets
 * numbers such as "12 km", and all others get a highlighted quote.
 */
function addHighlights(scenes: Scene[], language: Language): HighlightedScene[] {
  const highlightedScenes: HighlightedScene[] = []
  let hasTimeline = false
  let hasFigures = false
  for (const scene of scenes) {
    const timeline: Timeline | null = hasTimeline ? null : createTimeline(scene.moments, language)
    const figures: NumberFigures | null =
      timeline || hasFigures ? null : createNumberFigures(scene.theme, scene.moments)
    const pullQuote = timeline || figures ? null : findPullQuote(scene.moments)
    highlightedScenes.push({ ...scene, timeline, figures, pullQuote })
    hasTimeline ||= timeline !== null
    hasFigures ||= figures !== null
  }
  return highlightedScenes
}

/** Returns images that no earlier scene shows, and adds them to the shown ones. */
function takeNewImages(moments: ChapterMoment[], shownImages: Set<string>): string[] {
  const allKeys = new Set(moments.flatMap(({ imageKeys }) => imageKeys))
  const newKeys = [...allKeys].filter((key) => !shownImages.has(key)).slice(0, MAX_IMAGES_PER_SCENE)
  for (const key of newKeys) shownImages.add(key)
  return newKeys
}

/** Returns the most important moments, in their original order. */
function selectMostImportant(moments: ChapterMoment[], maxCount: number): ChapterMoment[] {
  const selected = new Set(sortByImportance(moments).slice(0, maxCount))
  return moments.filter((moment) => selected.has(moment))
}

const MAX_PARAGRAPHS = 3
const MIN_MOMENTS_PER_PARAGRAPH = 2

/** Writes paragraphs with a sentence about each moment. */
function writeParagraphs(moments: ChapterMoment[], pullQuote: string | null, language: Language): string[] {
  const sentences = moments.map((moment, index) => {
    const when = formatDateRelativeTo(moment.date, moments[index - 1]?.date, language)
    return writeMomentSentence(moment, when, pullQuote, language)
  })
  const paragraphs: string[] = []
  const momentsPerParagraph = Math.max(MIN_MOMENTS_PER_PARAGRAPH, Math.ceil(sentences.length / MAX_PARAGRAPHS))
  for (let start = 0; start < sentences.length; start += momentsPerParagraph) {
    paragraphs.push(sentences.slice(start, start + momentsPerParagraph).join(' '))
  }
  return paragraphs
}

/** Writes a sentence with the date and the name of a moment, and with a quote from the journal. */
function writeMomentSentence(
  moment: ChapterMoment,
  when: string,
  pullQuote: string | null,
  language: Language,
): string {
  const { comma, colon, quote } = phrasesFor(language)
  const { key, nameInSentence } = moment
  const introduction = nameInSentence
    ? `${when}${comma}[${nameInSentence}](citation:${key})`
    : `[${when}](citation:${key})`
  const quotation = inlineToMarkdown(quoteMoment(moment, MAX_QUOTATION_LENGTH, pullQuote), 'heading')
  return introduction + colon + quote(quotation)
}

/** Returns "The same day", "The next day" or a date, depending on the day of the moment before. */
function formatDateRelativeTo(date: DayKey, previousDate: DayKey | undefined, language: Language): string {
  const phrases = phrasesFor(language)
  const daysBetween = previousDate ? (Date.parse(date) - Date.parse(previousDate)) / 86_400_000 : -1
  if (daysBetween === 0) return phrases.sameDay
  if (daysBetween === 1) return phrases.nextDay
  return phrases.onDate(formatDayAndMonth(date, language))
}

type Timeline = { items: ChapterTimelineItem[] }

const MIN_TIMELINE_ITEMS = 3
const MAX_TIMELINE_ITEMS = 7

/** Returns null if there are too few moments for a timeline. */
function createTimeline(moments: ChapterMoment[], language: Language): Timeline | null {
  const momentsInText = selectMostImportant(moments, MOMENTS_BESIDE_TIMELINE)
  const otherMoments = moments.filter((moment) => !momentsInText.includes(moment))
  // Show the moments that the text doesn't mention. If they are too few for a timeline, show all moments.
  return toTimeline(otherMoments, language) ?? toTimeline(moments, language)
}

function toTimeline(moments: ChapterMoment[], language: Language): Timeline | null {
  const withName = moments.filter(({ name }) => name)
  if (withName.length < MIN_TIMELINE_ITEMS) return null
  const items = selectMostImportant(withName, MAX_TIMELINE_ITEMS).map((moment) => ({
    date: moment.date,
    title: moment.name?.slice(0, 120) ?? '',
    text: phrasesFor(language).quote(quoteMoment(moment, MAX_QUOTATION_LENGTH)),
    sourceKey: moment.key,
  }))
  return { items }
}

const CURRENCY = '[€$£]\\s?'
const UNIT = [
  'km|kilomet(?:re|er)s?|k|miles|m|kg|hours?|minutes?|Stunden?|Minuten?|Kilometer|heures?|minutes?',
  'euros?|Euro|pounds|%|公里|小时|分钟',
].join('|')
/** Matches an amount with its unit, such as "12 km", "$5k" or "45 minutes". */
const AMOUNT = new RegExp(
  `(?<![\\p{L}\\p{N}.,])(?:${CURRENCY})?\\d+(?:[.,:]\\d+)*\\s?(?:${UNIT})(?![\\p{L}\\p{N}])`,
  'u',
)

type NumberFigures = { items: ChapterFigure[] }

const MAX_FIGURES = 3
const MAX_FIGURE_LABEL_LENGTH = 160

/**
 * Returns numbers to show beside a scene: how many entries are about its theme, and amounts such as "12 km" from its
 * moments. Returns null if there are no such numbers.
 */
function createNumberFigures(theme: Theme | undefined, moments: ChapterMoment[]): NumberFigures | null {
  const items: ChapterFigure[] = []
  if (theme && theme.entryCount > 1) {
    const label = theme.name.slice(0, MAX_FIGURE_LABEL_LENGTH)
    items.push({ kind: 'entry_count', value: String(theme.entryCount), label, sourceKey: theme.key, evidence: null })
  }
  for (const { key, name, sentences } of moments) {
    const evidence = sentences.find((sentence) => AMOUNT.test(sentence) && sentence.length <= 500)
    const [value] = evidence?.match(AMOUNT) ?? []
    if (evidence && value && name && items.length < MAX_FIGURES) {
      items.push({ kind: 'reported', value, label: removeValueFromLabel(name, value), sourceKey: key, evidence })
    }
  }
  return items.length > 0 ? { items } : null
}

/** Removes a value from its label, because the page shows the value next to the label. */
function removeValueFromLabel(label: string, value: string): string {
  const withoutValue = label
    .replace(value, '')
    .replace(/^[\s,]+|[\s,]+$/g, '')
    .replace(/\s+(?=\s)/g, '') // keeps only one of the spaces around the value
  const isOnlyValue = withoutValue === ''
  return isOnlyValue ? label : withoutValue.slice(0, MAX_FIGURE_LABEL_LENGTH)
}

const MAX_PULL_QUOTE_LENGTH = 320

function findPullQuote(moments: ChapterMoment[]): string | null {
  const withQuote = moments.filter(({ quote }) => quote && quote.length <= MAX_PULL_QUOTE_LENGTH)
  return sortByImportance(withQuote)[0]?.quote ?? null
}
