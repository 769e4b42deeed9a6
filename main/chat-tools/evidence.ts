/** Checks whether the text of a citation is a literal quote from its source. */

import {
  type EvidenceOrigin,
  MAX_CITATION_EXCERPT_LENGTH,
  type ReflectionCitationReference,
} from '#shared/citations.ts'
import { truncate } from '#shared/cut-text.ts'

export interface EvidenceCandidate {
  origin: EvidenceOrigin
  text: string
  /**
   * `text` in the form in which it is compared. It is calculated once and then kept, because all sources are compared
   * again with each new citation of a growing answer.
   */
  normalizedText?: string
}

/** The source texts with the lowest number are searched first: the user's own text before a summary of it. */
const EVIDENCE_PRIORITY: Record<EvidenceOrigin, number> = {
  entry_content: 0,
  moment_description: 0,
  moment_summary: 1,
  thread_summary: 1,
}

const QUOTE_MARKS = ['""', "''", '“”', '‘’']

export function buildReference(anchor: string, candidates: EvidenceCandidate[]): ReflectionCitationReference {
  const quote = stripWrappingQuotes(anchor)
  const normalizedQuote = normalizeEvidenceText(quote)
  const source =
    normalizedQuote &&
    candidates
      .toSorted((a, b) => EVIDENCE_PRIORITY[a.origin] - EVIDENCE_PRIORITY[b.origin])
      .find((candidate) => {
        candidate.normalizedText ??= normalizeEvidenceText(candidate.text)
        return candidate.normalizedText.includes(normalizedQuote)
      })
  if (!source) return { anchor, kind: 'reference' }
  const excerpt = truncate(quote.replace(/\s+/g, ' ').trim(), MAX_CITATION_EXCERPT_LENGTH)
  return { anchor, kind: 'exact_quote', excerpt, origin: source.origin }
}

function stripWrappingQuotes(text: string): string {
  const quoted = text.trim()
  const isWrapped = ([open = '', close = '']: string) =>
    quoted.length > 2 && quoted.startsWith(open) && quoted.endsWith(close)
  return QUOTE_MARKS.some(isWrapped) ? quoted.slice(1, -1).trim() : quoted
}

/**
 * Prepares a text for comparison: removes Markdown syntax, and uses the same quotation marks, dashes and spaces
 * everywhere.
 */
export function normalizeEvidenceText(text: string): string {
  return markdownToPlainText(text)
    .normalize('NFKC')
    .replace(/[“”]/g, '"')
    .replace(/[‘’]/g, "'")
    .replace(/[–—]/g, '-')
    .replace(/\s+/g, ' ')
    .trim()
}

/**
 * Uses regular expressions instead of a Markdown parser, so that a short quote is converted exactly like the same words
 * in the middle of a long text.
 */
function markdownToPlainText(markdown: string): string {
  return markdown
    .replace(/!\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/^\s{0,3}#{1,6}\s+/gm, '')
    .replace(/^\s{0,3}>\s?/gm, '')
    .replace(/^\s{0,3}(?:[-+*]|\d+[.)])\s+/gm, '')
    .replace(/\\?[*_~`]/g, '')
    .replace(/\\(?=[!-/:-@[-`{-~])/g, '')
    .trim()
}
