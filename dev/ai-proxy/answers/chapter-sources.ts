import type { DayKey } from '#shared/day-key.ts'
import { type AnalyzedText, analyzeText } from '../reading/analyzed-text.ts'
import { findFeelings } from '../reading/feelings.ts'
import { adaptNameToSentence, toImpersonalName } from '../reading/impersonal-names.ts'
import { markdownToText } from '../reading/markdown.ts'
import { joinSentences, normalizedWords, splitIntoSentences, truncateAtWord } from '../reading/text.ts'
import { createMentionTest } from '../reading/thread-mentions.ts'
import { findEventTags } from '../words/event-tags.ts'
import { findQuote } from './enrichment.ts'

/** The moments and threads of a month, as the program sends them. */
export interface ChapterSources {
  period: { kind: string; key: string }
  statistics: { total_moments: number; active_days: number; distinct_related_threads: number }
  moments: {
    citation_key: string
    date: DayKey
    name: string | null
    summary: string | null
    content: string | null
    images: { image_key: string }[]
  }[]
  threads: { citation_key: string; name: string | null; linked_moment_count: number; linked_entry_count: number }[]
}

export interface ChapterMoment {
  key: string
  date: DayKey
  /** The name without words such as "I" and "my", or null if it makes no sense without them. */
  name: string | null
  /** The name for use within a sentence, such as "piano lesson" for "Piano lesson". */
  nameInSentence: string | null
  text: string
  sentences: string[]
  analyzedText: AnalyzedText
  /** The sentence that the writer would most like to read again. */
  quote: string | null
  /** If there are too many moments for a scene, the chapter shows the most important ones. */
  importance: number
  imageKeys: string[]
}

export interface Theme {
  key: string
  name: string
  entryCount: number
  moments: ChapterMoment[]
}

export function toChapterMoments({ moments, threads }: ChapterSources): ChapterMoment[] {
  const properNames = listProperNamesAfterCommas(threads)
  return moments.map((moment) => {
    const markdown = moment.content || moment.summary || moment.name || ''
    const sentences = splitIntoSentences(markdownToText(markdown)).map((sentence) => sentence.replace(/\s+/g, ' '))
    const text = joinSentences(sentences)
    const name = toImpersonalName(moment.name ?? '') || null
    const quote = findQuote(text)
    return {
      key: moment.citation_key,
      date: moment.date,
      name,
      nameInSentence: name && adaptNameToSentence(name, text, properNames),
      text,
      sentences,
      analyzedText: analyzeText([moment.name, text].join('\n')),
      quote,
      importance: rateImportance(text, quote, moment.images.length),
      imageKeys: moment.images.map(({ image_key }) => image_key),
    }
  })
}

/**
 * Returns the names of people and pets as a text such as ", Ana, Biscuit". `adaptNameToSentence` looks for names in
 * this text: a capital letter after a comma shows that a word is a proper name. Topics such as "Running" are left out,
 * because they aren't proper names.
 */
function listProperNamesAfterCommas(threads: ChapterSources['threads']): string {
  const names = threads.flatMap(({ name }) => name || [])
  const properNames = names.filter((name) => analyzeText(name).topics.size === 0)
  return properNames.map((name) => `, ${name}`).join('')
}

const rateImportance = (text: string, quote: string | null, imageCount: number) =>
  (quote ? 2 : 0) + findEventTags(text).size + findFeelings(text).size + imageCount + Math.min(2, text.length / 300)

const MAX_THEMES = 4
const MAX_MINOR_THEMES = 3

export interface Themes {
  themes: Theme[]
  /** Smaller themes, which are mentioned in the summary but have no scene. */
  minorThemes: Theme[]
  otherMoments: ChapterMoment[]
}

/** Returns the threads with the most moments. A moment that mentions several threads is given to only one of them. */
export function findThemes({ threads }: ChapterSources, moments: ChapterMoment[]): Themes {
  const allThemes = threads
    .filter(({ name }) => name?.trim())
    .map((thread) => toTheme(thread, moments))
    .filter((theme) => theme.moments.length > 0)
    .sort((a, b) => b.moments.length - a.moments.length)
  const themes = allThemes.slice(0, MAX_THEMES)
  const themeOf = assignToRarestThemes(moments, themes)
  return {
    themes: themes.map((theme) => ({ ...theme, moments: moments.filter((moment) => themeOf.get(moment) === theme) })),
    minorThemes: allThemes.slice(MAX_THEMES, MAX_THEMES + MAX_MINOR_THEMES),
    otherMoments: moments.filter((moment) => !themeOf.get(moment)),
  }
}

/**
 * Returns the theme of each moment. If a moment mentions several, this is the one with the fewest moments. A walk with
 * Ana then belongs to "Ana", and not to "Walks". The theme with the most moments must come first in the list.
 */
function assignToRarestThemes(moments: ChapterMoment[], themes: Theme[]): Map<ChapterMoment, Theme | undefined> {
  const rarestFirst = themes.toReversed()
  return new Map(moments.map((moment) => [moment, rarestFirst.find((theme) => theme.moments.includes(moment))]))
}

function toTheme(thread: ChapterSources['threads'][number], moments: ChapterMoment[]): Theme {
  const isMentionedIn = createMentionTest(thread)
  return {
    key: thread.citation_key,
    name: thread.name ?? '',
    entryCount: thread.linked_entry_count,
    moments: moments.filter(({ analyzedText }) => isMentionedIn(analyzedText)),
  }
}

const MIN_QUOTATION_LENGTH = 60

/**
 * Quotes one or two sentences that say more than the moment's name. Begins with the moment's best quote if it has one.
 * Leaves out `usedSentence`, which the chapter already shows elsewhere.
 */
export function quoteMoment(moment: ChapterMoment, maxLength: number, usedSentence?: string | null): string {
  const start = findQuotationStart(moment, usedSentence)
  const [firstSentence = moment.text, ...nextSentences] = moment.sentences.slice(start)
  let quotation = firstSentence
  for (const sentence of nextSentences) {
    const isLongEnough = quotation.length > MIN_QUOTATION_LENGTH
    const wouldBeTooLong = quotation.length + sentence.length > maxLength
    if (isLongEnough || wouldBeTooLong || sentence === usedSentence) break
    quotation = joinSentences([quotation, sentence])
  }
  return truncateAtWord(quotation, maxLength)
}

/**
 * Returns the index of the first sentence to quote. This is the moment's best quote or, if it has none, the first
 * sentence that says more than the moment's name.
 */
function findQuotationStart({ name, sentences, quote }: ChapterMoment, usedSentence?: string | null): number {
  if (quote !== null && quote !== usedSentence) return Math.max(0, sentences.indexOf(quote))
  const nameWords = normalizedWords(name ?? '')
  const start = sentences.findIndex((sentence) => {
    const newWords = normalizedWords(sentence).filter((word) => !nameWords.includes(word))
    return newWords.length > 2 && sentence !== usedSentence
  })
  return Math.max(0, start)
}
