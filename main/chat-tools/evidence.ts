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
   * The result of `normalizeEvidenceText` for `text`. It is cached, because all sources are compared again with each
   * new citation of a growing answer.
   */
  normalizedText?: string
}

/**
 * The order in which the texts of a source are searched for a quote. The lowest number comes first, so the user's own
 * text is searched before a summary of it.
 */
const EVIDENCE_PRIORITY: Record<EvidenceOrigin, number> = {
  entry_content: 0,
  moment_description: 0,
  moment_summary: 1,
  thread_summary: 1,
}

const QUOTE_MARKS = ['""', "''", '“”', '‘’']

export function buildReference(anchor: string, candidates: EvidenceCandidate[]): ReflectionCitationReference {
  const quote = stripWrappingQuotes(anchor)
  const source = findSourceWithQuote(quote, candidates)
  if (!source) return { anchor, kind: 'reference' }
  return { anchor, kind: 'exact_quote', excerpt: clipExcerpt(quote), origin: source.origin }
}

function findSourceWithQuote(quote: string, candidates: EvidenceCandidate[]): EvidenceCandidate | null {
  const normalizedQuote = normalizeEvidenceText(quote)
  if (!normalizedQuote) return null
  const byPriority = candidates.toSorted((a, b) => EVIDENCE_PRIORITY[a.origin] - EVIDENCE_PRIORITY[b.origin])
  for (const candidate of byPriority) {
    candidate.normalizedText ??= normalizeEvidenceText(candidate.text)
    if (candidate.normalizedText.includes(normalizedQuote)) return candidate
  }
  return null
}

const clipExcerpt = (quote: string) => truncate(quote.replace(/\s+/g, ' ').trim(), MAX_CITATION_EXCERPT_LENGTH)

function stripWrappingQuotes(text: string): string {
  const trimmed = text.trim()
  const isWrappedIn = ([open = '', close = '']: string) =>
    trimmed.length > 2 && trimmed.startsWith(open) && trimmed.endsWith(close)
  return QUOTE_MARKS.some(isWrappedIn) ? trimmed.slice(1, -1).trim() : trimmed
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
    .replace(IMAGE, '$1')
    .replace(LINK, '$1')
    .replace(HEADING_START, '')
    .replace(BLOCKQUOTE_START, '')
    .replace(LIST_ITEM_START, '')
    .replace(EMPHASIS_OR_CODE, '')
    .replace(ESCAPING_BACKSLASH, '')
    .trim()
}

const IMAGE = /!\[([^\]]*)\]\([^)]*\)/g
const LINK = /\[([^\]]*)\]\([^)]*\)/g
const HEADING_START = /^\s{0,3}#{1,6}\s+/gm
const BLOCKQUOTE_START = /^\s{0,3}>\s?/gm
const LIST_ITEM_START = /^\s{0,3}(?:[-+*]|\d+[.)])\s+/gm
const EMPHASIS_OR_CODE = /\\?[*_~`]/g
const ESCAPING_BACKSLASH = /\\(?=[!-/:-@[-`{-~])/g
