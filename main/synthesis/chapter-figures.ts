import { type ChapterFigure, chapterFigureSchema } from '#shared/chapter-document.ts'
import { citationContentToPlainText } from '#shared/citation-markers.ts'
import type { ReflectionCitation } from '#shared/citations.ts'
import { cutText } from '#shared/cut-text.ts'
import { findInMarkdown, removeEscapes } from '#shared/markdown/escapes.ts'
import { momentMarkdownToPlainText } from '#shared/moment-markdown.ts'
import type { SynthesisMomentSource } from '../db-ops/chapter-sources.ts'

const MAX_LABEL = 160

/**
 * Corrects a number that the model wants to show in a chapter, or returns null if the journal doesn't support it. For
 * the kind "entry_count", the days are counted again. Any other number must be in the text of its moment.
 */
export function resolveChapterFigure(
  proposedFigure: ChapterFigure,
  citation: ReflectionCitation,
  moments: Map<string, SynthesisMomentSource>,
  entryCounts: Map<string, number>,
): ChapterFigure | null {
  const { data: figure } = chapterFigureSchema.safeParse({ ...proposedFigure, label: toLabel(proposedFigure.label) })
  if (!figure) return null
  if (figure.kind === 'entry_count') {
    const count = citation.type === 'thread' ? (entryCounts.get(citation.id) ?? 0) : 0
    const label = toLabel(citation.title ?? '') || toLabel(citation.label)
    return count > 0 ? { ...figure, value: String(count), label, evidence: null } : null
  }
  const momentText = (citation.type === 'moment' && moments.get(citation.id)?.content) || ''
  const value = normalizeForComparison(figure.value)
  const evidence = normalizeForComparison(figure.evidence ?? '')
  const isSupported =
    evidence !== '' &&
    normalizeForComparison(momentText).includes(evidence) &&
    /\d/.test(value) &&
    containsWholeNumber(evidence, value)
  const toVisibleText = (text: string) => momentMarkdownToPlainText(text).normalize('NFKC')
  const asInMoment = (text: string) => findInMarkdown(momentText, text) ?? text
  const visibleTexts = {
    // Convert the value with a word before it. Alone, "- 3 °C" would be a list item in Markdown and lose its minus
    // sign.
    value: toVisibleText(`x ${asInMoment(figure.value)}`).slice(2),
    evidence: toVisibleText(asInMoment(figure.evidence ?? '')),
  }
  // Check the lengths again: normalising changes "…" into three characters. A figure that is too long would make the
  // whole chapter invalid.
  return (isSupported && chapterFigureSchema.safeParse({ ...figure, ...visibleTexts }).data) || null
}

const toLabel = (text: string) => cutText(citationContentToPlainText(text).trim(), MAX_LABEL).trim()

/** Removes Markdown emphasis and backslashes, because some models copy them from the journal and others don't. */
const normalizeForComparison = (text: string) =>
  removeEscapes(text).replace(/[*`]/g, '').normalize('NFKC').replace(/\s+/g, ' ').trim()

/** Returns whether the text contains the value as a whole. "12 hours" doesn't contain "2", and "1.5 km" not "1". */
function containsWholeNumber(text: string, value: string): boolean {
  for (let start = text.indexOf(value); start !== -1; start = text.indexOf(value, start + 1)) {
    const before = text.slice(0, start)
    const after = text.slice(start + value.length)
    if (!/[\p{L}\p{N}.,]$/u.test(before) && !/^(?:[\p{L}\p{N}]|[.,]\d)/u.test(after)) return true
  }
  return false
}
