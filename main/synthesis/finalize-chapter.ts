/**
 * Makes a chapter of the model's answer. Whatever the month does not bear out goes: a source that it has not, a quotation that
 * nobody wrote, a number that stands nowhere. What is left is within the bounds of a stored chapter.
 */

import { randomUUID } from 'node:crypto'
import {
  type ChapterDocument,
  type ChapterFigure,
  type ChapterNarrativeScene,
  type ChapterTimeline,
  validateChapterDocumentForPeriod,
} from '#shared/chapter-document.ts'
import type { ChapterImage } from '#shared/chapter-gallery.ts'
import {
  citationContentToPlainText,
  keepFirstCitationLinkPerKey,
  repairBareCitationReferences,
  stripUnresolvedCitationMarkers,
} from '#shared/citation-markers.ts'
import type { ReflectionCitation } from '#shared/citations.ts'
import { cutText } from '#shared/cut-text.ts'
import { findInMarkdown, removeEscapes } from '#shared/markdown/escapes.ts'
import { momentMarkdownToPlainText } from '#shared/moment-markdown.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { buildReference } from '../chat-tools/evidence.ts'
import type { SynthesisMomentSource } from '../db-ops/chapter-sources.ts'
import type { ChapterGenerationOutput, ChapterGenerationScene } from './chapter-answer.ts'
import { resolveChapterFigure } from './chapter-figures.ts'
import { countThreadEntries, type MonthSources } from './month-sources.ts'

const MAX_TITLE = 120
const MAX_SUMMARY = 900
const MAX_PARAGRAPH = 1200
const MAX_ITEM_TEXT = 500
const MAX_PULL_QUOTE = 320

/** Between paragraphs while they are one text. No text holds the character in its middle. */
const CHAPTER_PARAGRAPH_SEPARATOR = '\n\0\n'

export interface FinalizedChapter {
  document: ChapterDocument
  citations: ReflectionCitation[]
}

/** Null when nothing that can be stored is left. */
export function finalizeChapter(
  output: ChapterGenerationOutput,
  period: SynthesisPeriod,
  month: MonthSources,
): FinalizedChapter | null {
  const title = plain(output.title, MAX_TITLE) || 'Chapter'
  const writtenSummary = plain(output.summary, MAX_SUMMARY)
  const scenes = new SceneWriter(month, { title, summary: writtenSummary }).write(output.scenes)
  const summary = writtenSummary || plain(scenes[0]?.paragraphs[0] ?? '', MAX_SUMMARY) || title
  const document = validateChapterDocumentForPeriod({ version: 1, title, summary, scenes }, period)
  return document && { document, citations: month.registry.finalize(textThatCites(document)) }
}

/** The prose, and what timelines and figures name as their sources. */
function textThatCites({ scenes }: ChapterDocument): string {
  return scenes
    .flatMap(({ paragraphs, timeline, figures }) => [
      ...paragraphs,
      ...[...(timeline?.items ?? []), ...(figures?.items ?? [])].map(({ sourceKey }) => `[[${sourceKey}]]`),
    ])
    .join('\n')
}

/** Shown as it is, while a model may have copied backslashes from the journal's Markdown. */
const plain = (text: string, length: number) => bounded(removeEscapes(text), length)

/** Without places that cite, and no longer than that. */
function bounded(text: string, length: number): string {
  return cutText(citationContentToPlainText(text.replaceAll('\0', ' ')).trim(), length).trim()
}

/** Writes one scene after another, since each image, each figure and the timeline stand only once in a chapter. */
class SceneWriter {
  readonly #month: MonthSources
  readonly #chapter: { title: string; summary: string }
  readonly #citations: Map<string, ReflectionCitation>
  readonly #sources: Map<string, SynthesisMomentSource>
  readonly #entryCounts: Map<string, number>
  readonly #shownImages = new Set<string>()
  readonly #shownFigures = new Set<string>()
  #hasTimeline = false

  constructor(month: MonthSources, chapter: { title: string; summary: string }) {
    this.#month = month
    this.#chapter = chapter
    this.#citations = new Map(month.registry.snapshot().map((citation) => [citation.key, citation]))
    this.#sources = new Map(month.moments.map((moment) => [moment.id, moment]))
    this.#entryCounts = countThreadEntries(month.moments)
  }

  write = (scenes: ChapterGenerationScene[]): ChapterNarrativeScene[] => scenes.map((scene) => this.#writeScene(scene))

  #writeScene(scene: ChapterGenerationScene): ChapterNarrativeScene {
    const sourceMomentIds = [...new Set(scene.sourceKeys.flatMap((key) => this.#momentOf(key)?.id ?? []))]
    const timeline = this.#timelineOf(scene)
    const figures = timeline ? [] : this.#figuresOf(scene)
    return {
      id: randomUUID(),
      sourceMomentIds,
      gallery: { layout: 'auto', images: this.#imagesOf(scene, sourceMomentIds) },
      type: 'narrative',
      title: plain(scene.title, MAX_TITLE) || this.#chapter.title,
      paragraphs: this.#paragraphsOf(scene),
      pullQuote: timeline || figures.length > 0 ? null : this.#pullQuoteOf(scene, sourceMomentIds),
      timeline,
      figures: figures.length > 0 ? { items: figures } : null,
    }
  }

  #momentOf(key: string): SynthesisMomentSource | undefined {
    const citation = this.#citations.get(key)
    return citation?.type === 'moment' ? this.#sources.get(citation.id) : undefined
  }

  #imagesOf({ imageKeys }: ChapterGenerationScene, sourceMomentIds: string[]): ChapterImage[] {
    return imageKeys.flatMap((wanted) => {
      const image = this.#month.images.find(({ key }) => key === wanted)
      const momentId = image?.momentIds.find((id) => sourceMomentIds.includes(id))
      if (!image || !momentId || this.#shownImages.has(image.attachmentId)) return []
      this.#shownImages.add(image.attachmentId)
      return [{ momentId, attachmentId: image.attachmentId }]
    })
  }

  #paragraphsOf({ paragraphs }: ChapterGenerationScene): string[] {
    const { registry } = this.#month
    const citations = [...this.#citations.values()]
    const text = this.#sound(paragraphs).join(CHAPTER_PARAGRAPH_SEPARATOR)
    // Names come last: words that hold a link already can't lead to the day that they tell of.
    const linked = registry.ensureFirstThreadNameLinks(repairBareCitationReferences(text, citations))
    const resolved = stripUnresolvedCitationMarkers(keepFirstCitationLinkPerKey(linked), citations)
    // Putting the citations in order may have taken blanks from around a separator.
    return this.#sound(resolved.split('\0'))
  }

  /** A paragraph that is too long loses its links, which may not be cut. */
  #sound(paragraphs: string[]): string[] {
    const sound = paragraphs
      .map((paragraph) => paragraph.replaceAll('\0', '\n\n').trim())
      .map((paragraph) => (paragraph.length > MAX_PARAGRAPH ? bounded(paragraph, MAX_PARAGRAPH) : paragraph))
      .filter(Boolean)
    return sound.length > 0 ? sound : [this.#chapter.summary || this.#chapter.title]
  }

  #timelineOf({ timeline }: ChapterGenerationScene): ChapterTimeline | null {
    if (this.#hasTimeline || !timeline) return null
    const items = timeline.items
      .filter(({ sourceKey, date }) => this.#momentOf(sourceKey)?.date === date)
      .map((item) => ({ ...item, title: plain(item.title, MAX_TITLE), text: plain(item.text, MAX_ITEM_TEXT) }))
      .filter(({ title, text }) => title && text)
      .sort((a, b) => (a.date < b.date ? -1 : Number(a.date > b.date)))
    if (items.length < 3) return null
    this.#hasTimeline = true
    return { items }
  }

  #figuresOf({ figures }: ChapterGenerationScene): ChapterFigure[] {
    return (figures?.items ?? []).flatMap((item) => {
      const citation = this.#citations.get(item.sourceKey)
      const figure = citation ? resolveChapterFigure(item, citation, this.#sources, this.#entryCounts) : null
      const identity = figure && JSON.stringify([figure.kind, figure.sourceKey, figure.value])
      if (!figure || !identity || this.#shownFigures.has(identity)) return []
      this.#shownFigures.add(identity)
      return [figure]
    })
  }

  /** It is shown as the user's own words, so they have to be. */
  #pullQuoteOf({ pullQuote }: ChapterGenerationScene, sourceMomentIds: string[]): string | null {
    const candidate = citationContentToPlainText(pullQuote ?? '').trim()
    const texts = sourceMomentIds.map((id) => this.#sources.get(id)?.content ?? '')
    const { excerpt } = buildReference(
      candidate,
      texts.map((text) => ({ origin: 'moment_description', text })),
    )
    const written = excerpt && texts.map((text) => findInMarkdown(text, excerpt)).find((found) => found !== null)
    const quote = momentMarkdownToPlainText(written || excerpt)
    return quote && quote.length <= MAX_PULL_QUOTE ? quote : null
  }
}
