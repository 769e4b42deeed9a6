import type { DayKey } from '#shared/day-key.ts'
import { type AnalyzedText, analyzeText } from '../reading/analyzed-text.ts'
import { findFeelings } from '../reading/feelings.ts'
import { adaptNameToSentence, toImpersonalName } from '../reading/impersonal-names.ts'
import { markdownToText } from '../reading/markdown.ts'
import { joinSentences, normalizedWords, splitIntoSentences, truncateAtWord } from '../reading/text.ts'
import { createMentionTest } from '../reading/thread-mentions.ts'
import { findEventTags } from '../words/event-tags.ts'
import { quoteIn } from './enrichment.ts'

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

export interface Moment {
  key: string
  date: DayKey
  /** The name without words such as "I" and "my", or null if it makes no sense without them. */
  name: string | null
  /** The name as it is written within a sentence. */
  label: string | null
  text: string
  sentences: string[]
  passage: AnalyzedText
  /** The sentence that the writer would most like to read again. */
  quote: string | null
  /** The importance of the moment. More important moments are told first. */
  weight: number
  images: string[]
}

export interface Theme {
  key: string
  name: string
  entryCount: number
  moments: Moment[]
}

export function readMoments({ moments, threads }: ChapterSources): Moment[] {
  // The names of people and pets keep their capital letter within a sentence ("Biscuit ate my shoe"), those of topics
  // don't ("Running").
  const names = threads
    .flatMap(({ name }) => (name && analyzeText(name).pursuits.size === 0 ? `, ${name}` : []))
    .join('')
  return moments.map(({ citation_key: key, date, name, summary, content, images }) => {
    const sentences = splitIntoSentences(markdownToText(content || summary || name || '')).map((s) =>
      s.replace(/\s+/g, ' '),
    )
    const text = joinSentences(sentences)
    const told = toImpersonalName(name ?? '') || null
    const quote = quoteIn(text)
    return {
      key,
      date,
      name: told,
      label: told && adaptNameToSentence(told, `${names}. ${text}`),
      text,
      sentences,
      passage: analyzeText([name, text].join('\n')),
      quote,
      weight:
        (quote ? 2 : 0) +
        findEventTags(text).size +
        findFeelings(text).size +
        images.length +
        Math.min(2, text.length / 300),
      images: images.map(({ image_key }) => image_key),
    }
  })
}

const MOST_THEMES = 4

export interface Themes {
  themes: Theme[]
  /** Smaller themes, which are mentioned in the summary but have no scene. */
  minor: { name: string; moments: Moment[] }[]
  others: Moment[]
}

/** Returns the threads with the most moments. A moment that mentions several threads is given to only one of them. */
export function findThemes({ threads }: ChapterSources, moments: Moment[]): Themes {
  const ranked = threads
    .filter(({ name }) => name?.trim())
    .map((thread) => {
      const isIn = createMentionTest(thread)
      const about = moments.filter(({ passage }) => isIn(passage))
      return {
        key: thread.citation_key,
        name: thread.name ?? '',
        entryCount: thread.linked_entry_count,
        moments: about,
      }
    })
    .filter((theme) => theme.moments.length > 0)
    .sort((a, b) => b.moments.length - a.moments.length)
  const themes = ranked.slice(0, MOST_THEMES)

  // Choose the thread with the fewest moments: a walk with Ana belongs to "Ana", if the month has more walks than
  // moments with her.
  const rarest = themes.toReversed()
  const taken = new Map(moments.map((moment) => [moment, rarest.find((theme) => theme.moments.includes(moment))]))
  return {
    themes: themes.map((theme) => ({ ...theme, moments: moments.filter((moment) => taken.get(moment) === theme) })),
    minor: ranked.slice(MOST_THEMES, MOST_THEMES + 3),
    others: moments.filter((moment) => !taken.get(moment)),
  }
}

/**
 * Quotes one or two sentences that say more than the moment's name. Begins with the moment's best quote if it has one.
 */
export function wordsOfWriter({ name, sentences, quote, text }: Moment, most: number, besides?: string | null): string {
  const named = normalizedWords(name ?? '')
  const tells = (sentence: string) =>
    sentence !== besides && normalizedWords(sentence).filter((word) => !named.includes(word)).length > 2
  const from = quote && quote !== besides ? sentences.indexOf(quote) : sentences.findIndex(tells)
  const [first = text, ...more] = sentences.slice(Math.max(0, from))
  let told = first
  for (const sentence of more) {
    if (told.length > 60 || told.length + sentence.length > most || sentence === besides) break
    told = joinSentences([told, sentence])
  }
  return truncateAtWord(told, most)
}
