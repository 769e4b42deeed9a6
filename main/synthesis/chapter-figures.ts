import { type ChapterFigure, chapterFigureSchema } from '#shared/chapter-document.ts'
import { citationContentToPlainText } from '#shared/citation-markers.ts'
import type { ReflectionCitation } from '#shared/citations.ts'
import { cutText } from '#shared/cut-text.ts'
import { findInMarkdown, removeEscapes } from '#shared/markdown/escapes.ts'
import { momentMarkdownToPlainText } from '#shared/moment-markdown.ts'
import type { SynthesisMomentSource } from '../db-ops/chapter-sources.ts'

const MAX_LABEL = 160

/**
 * A number as the journal has it, or null. Days are counted here, whatever the model made of them; any other number has to
 * stand in the moment that it is taken from, as a whole.
 */
export function resolveChapterFigure(
  answered: ChapterFigure,
  citation: ReflectionCitation,
  moments: Map<string, SynthesisMomentSource>,
  entryCounts: Map<string, number>,
): ChapterFigure | null {
  const { data: figure } = chapterFigureSchema.safeParse({ ...answered, label: labelOf(answered.label) })
  if (!figure) return null
  if (figure.kind === 'entry_count') {
    const count = citation.type === 'thread' ? (entryCounts.get(citation.id) ?? 0) : 0
    const label = labelOf(citation.title ?? '') || labelOf(citation.label)
    return count > 0 ? { ...figure, value: String(count), label, evidence: null } : null
  }
  const written = (citation.type === 'moment' && moments.get(citation.id)?.content) || ''
  const value = normalized(figure.value)
  const evidence = normalized(figure.evidence ?? '')
  const isBorneOut =
    evidence !== '' && normalized(written).includes(evidence) && /\d/.test(value) && standsIn(evidence, value)
  const plain = (text: string) => momentMarkdownToPlainText(text).normalize('NFKC')
  const asWritten = (text: string) => findInMarkdown(written, text) ?? text
  // Normalized, "…" has become three letters, and one figure that is too long would cost the whole chapter.
  const shown = {
    // Behind a word: by itself, "- 3 °C" would be an item of a list, and lose its sign.
    value: plain(`x ${asWritten(figure.value)}`).slice(2),
    evidence: plain(asWritten(figure.evidence ?? '')),
  }
  return (isBorneOut && chapterFigureSchema.safeParse({ ...figure, ...shown }).data) || null
}

const labelOf = (text: string) => cutText(citationContentToPlainText(text).trim(), MAX_LABEL).trim()

/** For comparing: without emphasis and backslashes, which a model copies or leaves out. */
const normalized = (text: string) =>
  removeEscapes(text).replace(/[*`]/g, '').normalize('NFKC').replace(/\s+/g, ' ').trim()

/** Neither the "2" of "12 hours" nor the "1" of "1.5 km". */
function standsIn(text: string, value: string): boolean {
  for (let at = text.indexOf(value); at !== -1; at = text.indexOf(value, at + 1)) {
    const before = text.slice(0, at)
    const after = text.slice(at + value.length)
    if (!/[\p{L}\p{N}.,]$/u.test(before) && !/^(?:[\p{L}\p{N}]|[.,]\d)/u.test(after)) return true
  }
  return false
}
