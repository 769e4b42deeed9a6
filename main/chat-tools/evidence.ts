/** Whether the words of a citation stand in what the model was shown of its source. */

import {
  type EvidenceOrigin,
  MAX_CITATION_EXCERPT_LENGTH,
  type ReflectionCitationReference,
} from '#shared/citations.ts'
import { truncate } from '#shared/cut-text.ts'

export interface EvidenceCandidate {
  origin: EvidenceOrigin
  text: string
  /** Kept once it was needed: while an answer streams, its sources are compared again with each new citation. */
  comparable?: string
}

/** The writer's own words are asked before what was made from them. */
const EVIDENCE_PRIORITY: Record<EvidenceOrigin, number> = {
  entry_content: 0,
  moment_description: 0,
  moment_summary: 1,
  thread_summary: 1,
}

const QUOTE_MARKS = ['""', "''", '“”', '‘’']

export function buildReference(anchor: string, candidates: EvidenceCandidate[]): ReflectionCitationReference {
  const quote = stripWrappingQuotes(anchor)
  const wanted = normalizeEvidenceText(quote)
  const source =
    wanted &&
    candidates
      .toSorted((a, b) => EVIDENCE_PRIORITY[a.origin] - EVIDENCE_PRIORITY[b.origin])
      .find((candidate) => {
        candidate.comparable ??= normalizeEvidenceText(candidate.text)
        return candidate.comparable.includes(wanted)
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

/** The form in which two texts are compared: without Markdown, and with one kind of quote mark, dash and blank. */
export function normalizeEvidenceText(text: string): string {
  return markdownToPlainText(text)
    .normalize('NFKC')
    .replace(/[“”]/g, '"')
    .replace(/[‘’]/g, "'")
    .replace(/[–—]/g, '-')
    .replace(/\s+/g, ' ')
    .trim()
}

/** By rule rather than by grammar, so that a passage reads the same alone as in the middle of its text. */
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
