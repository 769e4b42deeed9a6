/**
 * Turns the model's answer into a chapter that can be stored. Removes everything that the month's sources don't
 * support: unknown sources, quotes that the user never wrote, and numbers that aren't in the journal. Texts that are
 * too long are cut.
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
import { findTextInMarkdown, removeMarkdownEscapes } from '#shared/markdown/escapes.ts'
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

/**
 * Separates paragraphs while they are processed as one text. Paragraphs never contain "\0" themselves, because it is
 * removed first.
 */
const CHAPTER_PARAGRAPH_SEPARATOR = '\n\0\n'

export interface FinalizedChapter {
  document: ChapterDocument
  citations: ReflectionCitation[]
}

/** Turns the model's answer into a chapter with its citations. Returns null if the result isn't a valid chapter. */
export function finalizeSynthesisDocumentCitations(
  output: ChapterGenerationOutput,
  period: SynthesisPeriod,
  month: MonthSources,
): FinalizedChapter | null {
  const title = toPlainText(output.title, MAX_TITLE) || 'Chapter'
  const modelSummary = toPlainText(output.summary, MAX_SUMMARY)
  const scenes = new SceneBuilder(month, { title, summary: modelSummary }).createScenes(output.scenes)
  const summary = modelSummary || toPlainText(scenes[0]?.paragraphs[0] ?? '', MAX_SUMMARY) || title
  const document = validateChapterDocumentForPeriod({ version: 1, title, summary, scenes }, period)
  if (!document) return null
  return { document, citations: month.registry.finalize(collectCitingText(document)) }
}

/**
 * Returns a text that contains all citations of the chapter: the paragraphs with their citation links, and a marker
 * such as "[[S3]]" for each item of a timeline or of the figures.
 */
function collectCitingText({ scenes }: ChapterDocument): string {
  const texts: string[] = []
  for (const { paragraphs, timeline, figures } of scenes) {
    const items = [...(timeline?.items ?? []), ...(figures?.items ?? [])]
    const markers = items.map(({ sourceKey }) => `[[${sourceKey}]]`)
    texts.push(...paragraphs, ...markers)
  }
  return texts.join('\n')
}

/**
 * Prepares a text that is shown without Markdown formatting. The model may have copied backslashes from the journal's
 * Markdown, which would be visible.
 */
const toPlainText = (text: string, length: number) => limitPlainText(removeMarkdownEscapes(text), length)

/** Removes citation links but keeps their words, and cuts the text to the given length. */
function limitPlainText(text: string, length: number): string {
  const plainText = citationContentToPlainText(text.replaceAll('\0', ' ')).trim()
  return cutText(plainText, length).trim()
}

/**
 * Creates the scenes of one chapter. It remembers what earlier scenes show, because a chapter can have only one
 * timeline, and each image and figure only once.
 */
class SceneBuilder {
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

  createScenes(scenes: ChapterGenerationScene[]): ChapterNarrativeScene[] {
    return scenes.map((scene) => this.#createScene(scene))
  }

  #createScene(scene: ChapterGenerationScene): ChapterNarrativeScene {
    const sourceMomentIds = [...new Set(scene.sourceKeys.flatMap((key) => this.#getMoment(key)?.id ?? []))]
    const timeline = this.#createTimeline(scene)
    const figures = timeline ? [] : this.#createFigures(scene)
    const canShowQuote = !timeline && figures.length === 0
    return {
      id: randomUUID(),
      sourceMomentIds,
      gallery: { layout: 'auto', images: this.#chooseImages(scene, sourceMomentIds) },
      type: 'narrative',
      title: toPlainText(scene.title, MAX_TITLE) || this.#chapter.title,
      paragraphs: this.#createParagraphs(scene),
      pullQuote: canShowQuote ? this.#findPullQuote(scene, sourceMomentIds) : null,
      timeline,
      figures: figures.length > 0 ? { items: figures } : null,
    }
  }

  #getMoment(key: string): SynthesisMomentSource | undefined {
    const citation = this.#citations.get(key)
    return citation?.type === 'moment' ? this.#sources.get(citation.id) : undefined
  }

  #chooseImages({ imageKeys }: ChapterGenerationScene, sourceMomentIds: string[]): ChapterImage[] {
    const images: ChapterImage[] = []
    for (const imageKey of imageKeys) {
      const image = this.#month.images.find(({ key }) => key === imageKey)
      const momentId = image?.momentIds.find((id) => sourceMomentIds.includes(id))
      if (!image || !momentId || this.#shownImages.has(image.attachmentId)) continue
      this.#shownImages.add(image.attachmentId)
      images.push({ momentId, attachmentId: image.attachmentId })
    }
    return images
  }

  #createParagraphs({ paragraphs }: ChapterGenerationScene): string[] {
    const { registry } = this.#month
    const citations = [...this.#citations.values()]
    const text = this.#cleanParagraphs(paragraphs).join(CHAPTER_PARAGRAPH_SEPARATOR)
    // Repair citations before linking the names of threads. Repairing a citation turns the words before it into a link.
    // That is impossible if these words already contain a link to a thread.
    const repairedText = repairBareCitationReferences(text, citations)
    const linkedText = registry.ensureFirstThreadNameLinks(repairedText)
    const validText = stripUnresolvedCitationMarkers(keepFirstCitationLinkPerKey(linkedText), citations)
    // The separator is a "\0" between two line breaks. Split at the "\0" alone, because the functions above may have
    // removed a line break.
    return this.#cleanParagraphs(validText.split('\0'))
  }

  /**
   * Removes empty paragraphs and cuts long ones. A paragraph that is cut loses its links, because one of them could be
   * cut in half. Returns the summary or the title if there are no paragraphs left.
   */
  #cleanParagraphs(paragraphs: string[]): string[] {
    const cleanParagraphs = paragraphs
      .map((paragraph) => paragraph.replaceAll('\0', '\n\n').trim())
      .map((paragraph) => (paragraph.length > MAX_PARAGRAPH ? limitPlainText(paragraph, MAX_PARAGRAPH) : paragraph))
      .filter(Boolean)
    return cleanParagraphs.length > 0 ? cleanParagraphs : [this.#chapter.summary || this.#chapter.title]
  }

  #createTimeline({ timeline }: ChapterGenerationScene): ChapterTimeline | null {
    if (this.#hasTimeline || !timeline) return null
    const items = timeline.items
      .filter(({ sourceKey, date }) => this.#getMoment(sourceKey)?.date === date)
      .map((item) => ({
        ...item,
        title: toPlainText(item.title, MAX_TITLE),
        text: toPlainText(item.text, MAX_ITEM_TEXT),
      }))
      .filter(({ title, text }) => title && text)
      .sort((a, b) => a.date.localeCompare(b.date))
    if (items.length < 3) return null
    this.#hasTimeline = true
    return { items }
  }

  #createFigures({ figures }: ChapterGenerationScene): ChapterFigure[] {
    const newFigures: ChapterFigure[] = []
    for (const proposedFigure of figures?.items ?? []) {
      const citation = this.#citations.get(proposedFigure.sourceKey)
      const figure = citation && resolveChapterFigure(proposedFigure, citation, this.#sources, this.#entryCounts)
      if (!figure) continue
      const identity = JSON.stringify([figure.kind, figure.sourceKey, figure.value])
      if (this.#shownFigures.has(identity)) continue
      this.#shownFigures.add(identity)
      newFigures.push(figure)
    }
    return newFigures
  }

  /** Returns the quote as it is written in the journal, or null if the user has never written it. */
  #findPullQuote({ pullQuote }: ChapterGenerationScene, sourceMomentIds: string[]): string | null {
    const proposedQuote = citationContentToPlainText(pullQuote ?? '').trim()
    const momentTexts = sourceMomentIds.map((id) => this.#sources.get(id)?.content ?? '')
    const { excerpt } = buildReference(
      proposedQuote,
      momentTexts.map((text) => ({ origin: 'moment_description', text })),
    )
    const markdownQuote =
      excerpt && momentTexts.map((text) => findTextInMarkdown(text, excerpt)).find((found) => found !== null)
    const quote = momentMarkdownToPlainText(markdownQuote || excerpt)
    return quote && quote.length <= MAX_PULL_QUOTE ? quote : null
  }
}
