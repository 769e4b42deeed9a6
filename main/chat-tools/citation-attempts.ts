/** Counts the mistakes in a model's citations, for the log. The report contains only numbers and keys, and no text. */

import {
  CITATION_LINK_PATTERN,
  LEGACY_CITATION_ANCHOR_PATTERN,
  LEGACY_CITATION_MARKER_PATTERN,
  LEGACY_MULTI_CITATION_ANCHOR_PATTERN,
  LEGACY_MULTI_CITATION_MARKER_PATTERN,
  LINK_START_PATTERN,
  MULTI_CITATION_LINK_PATTERN,
} from '#shared/citation-markers.ts'
import { MAX_CITATION_ANCHOR_LENGTH, type ReflectionCitation } from '#shared/citations.ts'

type CitationIssue = 'unknown_key' | 'multiple_keys' | 'missing_anchor' | 'malformed' | 'duplicate_key'

export interface CitationAttemptReport {
  attemptedCount: number
  acceptedCount: number
  issueCounts: Record<CitationIssue, number>
  unknownKeys: string[]
}

/** Matches everything that looks like a citation link, even if the closing bracket is missing. */
const LINK_ATTEMPT = new RegExp(String.raw`${LINK_START_PATTERN}[^\]\r\n]*?\]\(citation:[^)\r\n]*(?:\)|$)`, 'g')
/** Matches everything that looks like a citation in the older form, `[[S3|the lake]]`. */
const LEGACY_ATTEMPT = /\[\[S.*?(?:\]\]|$)/g
const LINK_WITHOUT_ANCHOR = /^\[\]\(citation:S\d+\)$/

const MAX_REPORTED_KEYS = 12

export function inspectReflectionCitationAttempts(
  text: string,
  citations: readonly Pick<ReflectionCitation, 'key'>[],
): CitationAttemptReport {
  const listedKeys = new Set(citations.map(({ key }) => key))
  const acceptedKeys = new Set<string>()
  const unknownKeys = new Set<string>()
  const issueCounts = { unknown_key: 0, multiple_keys: 0, missing_anchor: 0, malformed: 0, duplicate_key: 0 }

  const attempts = findCitationAttempts(text)
  for (const attempt of attempts) {
    const citation = parseCitation(attempt)
    const issue = citation ? findCitationIssue(citation, listedKeys, acceptedKeys) : findSyntaxIssue(attempt)
    if (issue) issueCounts[issue] += 1
    if (citation && issue === 'unknown_key') unknownKeys.add(citation.key)
    if (citation && !issue) acceptedKeys.add(citation.key)
  }
  return {
    attemptedCount: attempts.length,
    acceptedCount: acceptedKeys.size,
    issueCounts,
    unknownKeys: [...unknownKeys].slice(0, MAX_REPORTED_KEYS),
  }
}

function findCitationAttempts(text: string): string[] {
  const matches = [...text.matchAll(LINK_ATTEMPT), ...text.matchAll(LEGACY_ATTEMPT)]
  return matches.sort((a, b) => a.index - b.index).map(([attempt]) => attempt)
}

interface ParsedCitation {
  /** "link" is `[the lake](citation:S3)`, "legacy" is `[[S3|the lake]]`, and "bare" is `[[S3]]`. */
  form: 'link' | 'legacy' | 'bare'
  key: string
  /** The visible text of the citation. */
  anchor: string
}

/** Returns null if the citation is malformed or has several keys, such as "S1, S2". */
function parseCitation(attempt: string): ParsedCitation | null {
  const [, linkAnchor, linkKey] = matchWholeText(attempt, CITATION_LINK_PATTERN) ?? []
  if (linkAnchor && linkKey) return { form: 'link', key: linkKey, anchor: linkAnchor.trim() }
  const [, legacyKey, legacyAnchor = ''] = matchWholeText(attempt, LEGACY_CITATION_ANCHOR_PATTERN) ?? []
  if (legacyKey) return { form: 'legacy', key: legacyKey, anchor: legacyAnchor.trim() }
  const [, bareKey] = matchWholeText(attempt, LEGACY_CITATION_MARKER_PATTERN) ?? []
  return bareKey ? { form: 'bare', key: bareKey, anchor: '' } : null
}

function findCitationIssue(
  { form, key, anchor }: ParsedCitation,
  listedKeys: Set<string>,
  acceptedKeys: Set<string>,
): CitationIssue | null {
  if (form === 'bare') return listedKeys.has(key) ? 'missing_anchor' : 'unknown_key'
  if (!anchor || anchor.length > MAX_CITATION_ANCHOR_LENGTH) return 'missing_anchor'
  if (form === 'legacy' && anchor.includes('[[')) return 'malformed'
  if (!listedKeys.has(key)) return 'unknown_key'
  return acceptedKeys.has(key) ? 'duplicate_key' : null
}

function findSyntaxIssue(attempt: string): CitationIssue {
  if (MULTIPLE_KEYS.some((pattern) => matchWholeText(attempt, pattern))) return 'multiple_keys'
  return LINK_WITHOUT_ANCHOR.test(attempt) ? 'missing_anchor' : 'malformed'
}

const MULTIPLE_KEYS = [
  MULTI_CITATION_LINK_PATTERN,
  LEGACY_MULTI_CITATION_ANCHOR_PATTERN,
  LEGACY_MULTI_CITATION_MARKER_PATTERN,
]

const matchWholeText = (text: string, pattern: RegExp) => text.match(new RegExp(`^${pattern.source}$`))
