import type { DayKey } from '#shared/day-key.ts'
import { feelingsIn } from '../reading/feelings.ts'
import { impersonal, inSentence } from '../reading/impersonal.ts'
import { plainText } from '../reading/markdown.ts'
import { type Passage, read } from '../reading/passage.ts'
import { cutAtWord, joined, sentencesOf, wordsOf } from '../reading/text.ts'
import { mentioning } from '../reading/threads.ts'
import { signsIn } from '../words/signs.ts'
import { quoteIn } from './enrichment.ts'

/** A month as the program sends it, and what a chapter makes of it. */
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
  /** Impersonal, as a chapter speaks; null where the moment's name can't be. */
  name: string | null
  /** The name as it stands inside a sentence. */
  label: string | null
  text: string
  sentences: string[]
  passage: Passage
  /** What the writer would want to read again. */
  quote: string | null
  /** How much there is to tell. */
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
  // "Biscuit ate my shoe": a dog's name keeps its capital, "Running" doesn't.
  const names = threads.flatMap(({ name }) => (name && read(name).pursuits.size === 0 ? `, ${name}` : [])).join('')
  return moments.map(({ citation_key: key, date, name, summary, content, images }) => {
    const sentences = sentencesOf(plainText(content || summary || name || '')).map((s) => s.replace(/\s+/g, ' '))
    const text = joined(sentences)
    const told = impersonal(name ?? '') || null
    const quote = quoteIn(text)
    return {
      key,
      date,
      name: told,
      label: told && inSentence(told, `${names}. ${text}`),
      text,
      sentences,
      passage: read([name, text].join('\n')),
      quote,
      weight:
        (quote ? 2 : 0) + signsIn(text).size + feelingsIn(text).size + images.length + Math.min(2, text.length / 300),
      images: images.map(({ image_key }) => image_key),
    }
  })
}

const MOST_THEMES = 4

export interface Themes {
  themes: Theme[]
  /** What has no scene of its own, but is there. */
  minor: { name: string; moments: Moment[] }[]
  others: Moment[]
}

/** The month's strongest threads, each with the moments that are about it more than about another. */
export function findThemes({ threads }: ChapterSources, moments: Moment[]): Themes {
  const ranked = threads
    .filter(({ name }) => name?.trim())
    .map((thread) => {
      const isIn = mentioning(thread)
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

  // A walk with Ana belongs to Ana, who is rarer than walks.
  const rarest = themes.toReversed()
  const taken = new Map(moments.map((moment) => [moment, rarest.find((theme) => theme.moments.includes(moment))]))
  return {
    themes: themes.map((theme) => ({ ...theme, moments: moments.filter((moment) => taken.get(moment) === theme) })),
    minor: ranked.slice(MOST_THEMES, MOST_THEMES + 3),
    others: moments.filter((moment) => !taken.get(moment)),
  }
}

/**
 * A sentence or two of the writer's that tell more than the moment's name does. Beginning with the quote, where there is one.
 */
export function wordsOfWriter({ name, sentences, quote, text }: Moment, most: number, besides?: string | null): string {
  const named = wordsOf(name ?? '')
  const tells = (sentence: string) =>
    sentence !== besides && wordsOf(sentence).filter((word) => !named.includes(word)).length > 2
  const from = quote && quote !== besides ? sentences.indexOf(quote) : sentences.findIndex(tells)
  const [first = text, ...more] = sentences.slice(Math.max(0, from))
  let told = first
  for (const sentence of more) {
    if (told.length > 60 || told.length + sentence.length > most || sentence === besides) break
    told = joined([told, sentence])
  }
  return cutAtWord(told, most)
}
