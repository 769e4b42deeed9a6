/** Counts the mistakes in a model's citations, for the log. The report contains only numbers and keys, and no text. */

import {
  CITATION_LINK_PATTERN,
  LEGACY_CITATION_ANCHOR_PATTERN,
  LEGACY_CITATION_MARKER_PATTERN,
  LEGACY_MULTI_CITATION_ANCHOR_PATTERN,
  LEGACY_MULTI_CITATION_MARKER_PATTERN,
  MULTI_CITATION_LINK_PATTERN,
  OPEN_BRACKET,
} from '#shared/citation-markers.ts'
import { MAX_CITATION_ANCHOR_LENGTH, type ReflectionCitation } from '#shared/citations.ts'

type CitationIssue = 'unknown_key' | 'multiple_keys' | 'missing_anchor' | 'malformed' | 'duplicate_key'

export interface CitationAttemptReport {
  attemptedCount: number
  acceptedCount: number
  issueCounts: Record<CitationIssue, number>
  unknownKeys: string[]
}

/** Matches everything that looks like a citation, even if the closing bracket is missing. */
const LINK_ATTEMPT = new RegExp(String.raw`${OPEN_BRACKET}[^\]\r\n]*?\]\(citation:[^)\r\n]*(?:\)|$)`, 'g')
const LEGACY_ATTEMPT = /\[\[S.*?(?:\]\]|$)/g
const LINK_WITHOUT_ANCHOR = /^\[\]\(citation:S\d+\)$/

const MAX_REPORTED_KEYS = 12

export function inspectReflectionCitationAttempts(
  text: string,
  citations: readonly Pick<ReflectionCitation, 'key'>[],
): CitationAttemptReport {
  const listed = new Set(citations.map(({ key }) => key))
  const accepted = new Set<string>()
  const unknown = new Set<string>()
  const issueCounts = { unknown_key: 0, multiple_keys: 0, missing_anchor: 0, malformed: 0, duplicate_key: 0 }

  const classifyAttempt = (attempt: string): CitationIssue | null => {
    const link = matchWholeText(attempt, CITATION_LINK_PATTERN)
    const legacy = matchWholeText(attempt, LEGACY_CITATION_ANCHOR_PATTERN)
    const bareKey = matchWholeText(attempt, LEGACY_CITATION_MARKER_PATTERN)?.[1]
    if (link?.[1]) return classifyMarker(link[2] as string, link[1])
    if (legacy) return classifyMarker(legacy[1] as string, legacy[2] as string, '[[')
    if (bareKey) return findKeyIssue(bareKey) ?? 'missing_anchor'
    if (MULTIPLE_KEYS.some((pattern) => matchWholeText(attempt, pattern))) return 'multiple_keys'
    return LINK_WITHOUT_ANCHOR.test(attempt) ? 'missing_anchor' : 'malformed'
  }
  const classifyMarker = (key: string, written: string, forbidden?: string): CitationIssue | null => {
    const anchor = written.trim()
    if (!anchor || anchor.length > MAX_CITATION_ANCHOR_LENGTH) return 'missing_anchor'
    if (forbidden && anchor.includes(forbidden)) return 'malformed'
    if (findKeyIssue(key)) return 'unknown_key'
    if (accepted.has(key)) return 'duplicate_key'
    accepted.add(key)
    return null
  }
  const findKeyIssue = (key: string): CitationIssue | null => {
    if (listed.has(key)) return null
    unknown.add(key)
    return 'unknown_key'
  }

  const attempts = [...text.matchAll(LINK_ATTEMPT), ...text.matchAll(LEGACY_ATTEMPT)]
  for (const [attempt] of attempts.sort((a, b) => a.index - b.index)) {
    const issue = classifyAttempt(attempt)
    if (issue) issueCounts[issue]++
  }
  return {
    attemptedCount: attempts.length,
    acceptedCount: accepted.size,
    issueCounts,
    unknownKeys: [...unknown].slice(0, MAX_REPORTED_KEYS),
  }
}

const MULTIPLE_KEYS = [
  MULTI_CITATION_LINK_PATTERN,
  LEGACY_MULTI_CITATION_ANCHOR_PATTERN,
  LEGACY_MULTI_CITATION_MARKER_PATTERN,
]

const matchWholeText = (text: string, pattern: RegExp) => text.match(new RegExp(`^${pattern.source}$`))
