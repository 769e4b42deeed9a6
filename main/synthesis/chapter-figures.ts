import { type ChapterFigure, chapterFigureSchema } from '#shared/chapter-document.ts'
import { citationContentToPlainText } from '#shared/citation-markers.ts'
import type { ReflectionCitation } from '#shared/citations.ts'
import { cutText } from '#shared/cut-text.ts'
import { findTextInMarkdown, removeMarkdownEscapes } from '#shared/markdown/escapes.ts'
import { momentMarkdownToPlainText } from '#shared/moment-markdown.ts'
import type { SynthesisMomentSource } from '../db-ops/chapter-sources.ts'

const MAX_LABEL = 160

/**
 * Corrects a number that the model wants to show in a chapter, or returns null if the journal doesn't support it. A
 * number of the kind "entry_count" is replaced by the actual number of entries about the thread. Any other number must
 * be in the text of its moment.
 */
export function resolveChapterFigure(
  proposedFigure: ChapterFigure,
  citation: ReflectionCitation,
  moments: Map<string, SynthesisMomentSource>,
  entryCounts: Map<string, number>,
): ChapterFigure | null {
  const { data: figure } = chapterFigureSchema.safeParse({
    ...proposedFigure,
    label: toFigureLabel(proposedFigure.label),
  })
  if (!figure) return null
  if (figure.kind === 'entry_count') {
    const entryCount = citation.type === 'thread' ? (entryCounts.get(citation.id) ?? 0) : 0
    if (entryCount === 0) return null
    const label = toFigureLabel(citation.title ?? '') || toFigureLabel(citation.label)
    return { ...figure, value: String(entryCount), label, evidence: null }
  }
  const momentText = citation.type === 'moment' ? moments.get(citation.id)?.content : null
  return momentText ? findFigureInMoment(figure, momentText) : null
}

/** Returns the figure (a number with its label) as it is written in the moment, or null if it isn't there. */
function findFigureInMoment(figure: ChapterFigure, momentText: string): ChapterFigure | null {
  const value = normalizeForComparison(figure.value)
  const evidence = normalizeForComparison(figure.evidence ?? '')
  const isEvidenceInMoment = evidence !== '' && normalizeForComparison(momentText).includes(evidence)
  const isValueInEvidence = /\d/.test(value) && containsWholeNumber(evidence, value)
  if (!isEvidenceInMoment || !isValueInEvidence) return null

  const asInMoment = (text: string) => findTextInMarkdown(momentText, text) ?? text
  const visibleFigure = {
    ...figure,
    value: toVisibleValue(asInMoment(figure.value)),
    evidence: toVisibleText(asInMoment(figure.evidence ?? '')),
  }
  // Check the lengths again: normalising changes "…" into three characters. A figure that is too long would make the whole
  // chapter invalid.
  return chapterFigureSchema.safeParse(visibleFigure).data ?? null
}

const toVisibleText = (markdown: string) => momentMarkdownToPlainText(markdown).normalize('NFKC')

/**
 * Converts the Markdown of a value to plain text. During the conversion, a word stands before the value. Without this
 * word, "- 3 °C" would be a list item in Markdown and lose its minus sign.
 */
function toVisibleValue(markdown: string): string {
  const wordBefore = 'x '
  return toVisibleText(wordBefore + markdown).slice(wordBefore.length)
}

const toFigureLabel = (text: string) => cutText(citationContentToPlainText(text).trim(), MAX_LABEL).trim()

/** Removes Markdown emphasis and backslashes, because some models copy them from the journal and others don't. */
function normalizeForComparison(text: string): string {
  const textWithoutMarkdown = removeMarkdownEscapes(text).replace(/[*`]/g, '')
  return textWithoutMarkdown.normalize('NFKC').replace(/\s+/g, ' ').trim()
}

/** Returns whether the text contains the value as a whole. "12 hours" doesn't contain "2", and "1.5 km" not "1". */
function containsWholeNumber(text: string, value: string): boolean {
  for (let start = text.indexOf(value); start !== -1; start = text.indexOf(value, start + 1)) {
    const startsInsideWord = /[\p{L}\p{N}.,]$/u.test(text.slice(0, start))
    const endsInsideWord = /^(?:[\p{L}\p{N}]|[.,]\d)/u.test(text.slice(start + value.length))
    if (!startsInsideWord && !endsInsideWord) return true
  }
  return false
}
