/**
 * Citation markers: the places where a text written by AI names its sources. A marker is a Markdown link:
 *
 *     We went to [the lake](citation:S3).
 *
 * "the lake" is the anchor. "S3" is the key of a source in the list that is stored with the text. Older texts contain
 * `[[S3|the lake]]` and `[[S3]]`, which still work. A marker has only one key, and markers with several keys are
 * removed. AI models make mistakes with all of this, so texts are corrected before they are stored, and again before
 * they are shown.
 */

import {
  isCitationMarkerKey,
  MAX_CITATION_ANCHOR_LENGTH,
  type ReflectionCitation,
  sanitizeReflectionCitations,
} from './citations.ts'

/**
 * Pattern for the "[" at the beginning of a link. If a text has several "[" without a "]" between them, the pattern
 * only matches the first one. Otherwise the program would look for the end of a link after each "[", and would hang for
 * seconds when a model repeats "[" in an endless loop.
 */
export const LINK_START_PATTERN = String.raw`\[(?<!\[[^\]\r\n]*?\[)`
const ANCHOR = String.raw`${LINK_START_PATTERN}([^\]\r\n]*?)\]`
const SEVERAL_KEYS = String.raw`S\d+(?:\s*,\s*S\d+)+`
export const CITATION_LINK_PATTERN = new RegExp(String.raw`${ANCHOR}\(citation:(S\d+)\)`, 'g')
export const MULTI_CITATION_LINK_PATTERN = new RegExp(String.raw`${ANCHOR}\(citation:${SEVERAL_KEYS}\)`, 'g')
const UNFINISHED_CITATION_LINK_PATTERN = new RegExp(String.raw`${ANCHOR}\(citation:S\d*$`, 'gm')
export const LEGACY_CITATION_ANCHOR_PATTERN = /\[\[(S\d+)\|(.*?)\]\]/g
export const LEGACY_CITATION_MARKER_PATTERN = /\[\[(S\d+)\]\]/g
export const LEGACY_MULTI_CITATION_ANCHOR_PATTERN = new RegExp(String.raw`\[\[${SEVERAL_KEYS}\|(.*?)\]\]`, 'g')
export const LEGACY_MULTI_CITATION_MARKER_PATTERN = new RegExp(String.raw`\[\[${SEVERAL_KEYS}\]\]`, 'g')
const UNFINISHED_LEGACY_CITATION_PATTERN = /\[\[S\d+(?:\s*,\s*S\d+)*\|((?:(?!\]\]).)*)$/gm

type CitationKeys = readonly Pick<ReflectionCitation, 'key'>[]

export interface CitationAnchorMarker {
  key: string
  anchor: string
}

/** Returns the citation markers with linked words, such as `[the lake](citation:S3)`, in the order of the text. */
export function getCitationAnchorMarkers(text: string): CitationAnchorMarker[] {
  const markers = Array.from(text.matchAll(CITATION_LINK_PATTERN), ({ 1: anchor = '', 2: key = '', index }) => {
    return { key, anchor: anchor.trim(), index }
  })
  const legacyMarkers = Array.from(
    text.matchAll(LEGACY_CITATION_ANCHOR_PATTERN),
    ({ 1: key = '', 2: anchor = '', index }) => ({ key, anchor: anchor.trim(), index }),
  )
  const validMarkers = [
    ...markers.filter(({ anchor }) => isValidAnchor(anchor)),
    ...legacyMarkers.filter(({ anchor }) => isValidLegacyAnchor(anchor)),
  ]
  return validMarkers.sort((a, b) => a.index - b.index).map(({ key, anchor }) => ({ key, anchor }))
}

/** Returns the keys of all citation markers in a text, even of those without linked words, such as `[[S3]]`. */
export function getCitationMarkerKeys(text: string): Set<string> {
  const keysWithoutAnchor = [...text.matchAll(LEGACY_CITATION_MARKER_PATTERN)].map(([, key = '']) => key)
  return new Set([...getCitationAnchorMarkers(text).map(({ key }) => key), ...keysWithoutAnchor])
}

export function filterCitationsForContent(text: string, citations: ReflectionCitation[]): ReflectionCitation[] {
  const usedKeys = getCitationMarkerKeys(text)
  if (usedKeys.size === 0) return []
  return sanitizeReflectionCitations(citations.filter(({ key }) => usedKeys.has(key)))
}

/**
 * Keeps the first citation of each source, and replaces the others with their linked words. If a text cites the same
 * source in both the old and the new format, the citation in the new format is kept.
 */
export function keepFirstCitationLinkPerKey(text: string): string {
  const seen = new Set<string>()
  const keepIfFirst = (marker: string, key: string, anchor: string) => {
    if (seen.has(key)) return citationContentToPlainText(anchor)
    seen.add(key)
    return marker
  }
  return text
    .replace(CITATION_LINK_PATTERN, (marker: string, rawAnchor: string, key: string) => {
      const anchor = rawAnchor.trim()
      return isValidAnchor(anchor) ? keepIfFirst(marker, key, anchor) : marker
    })
    .replace(LEGACY_CITATION_ANCHOR_PATTERN, (marker: string, key: string, rawAnchor: string) => {
      const anchor = rawAnchor.trim()
      return isValidLegacyAnchor(anchor) ? keepIfFirst(marker, key, anchor) : marker
    })
}

/** Keeps only the markers that refer to one of the given citations. The others are replaced with their linked words. */
export function stripUnresolvedCitationMarkers(text: string, citations: CitationKeys): string {
  const knownKeys = collectKeys(citations)
  return removeMarkersWithSeveralKeys(text)
    .replace(CITATION_LINK_PATTERN, (_marker, rawAnchor: string, key: string) => {
      const anchor = rawAnchor.trim()
      const isResolved = knownKeys.has(key) && isValidAnchor(anchor)
      return isResolved ? createCitationLink(anchor, key) : citationContentToPlainText(anchor)
    })
    .replace(LEGACY_CITATION_ANCHOR_PATTERN, (_marker, key: string, rawAnchor: string) => {
      const anchor = rawAnchor.trim()
      const isResolved = knownKeys.has(key) && isValidLegacyAnchor(anchor)
      return isResolved ? `[[${key}|${anchor}]]` : citationContentToPlainText(anchor)
    })
    .replace(LEGACY_CITATION_MARKER_PATTERN, (marker, key: string) => (knownKeys.has(key) ? marker : ''))
}

/** Replaces markers such as `[the lake](citation:S1, S2)` with their linked words ("the lake"). */
function removeMarkersWithSeveralKeys(text: string): string {
  const toAnchor = (_marker: string, anchor: string) => citationContentToPlainText(anchor)
  return text
    .replace(MULTI_CITATION_LINK_PATTERN, toAnchor)
    .replace(LEGACY_MULTI_CITATION_ANCHOR_PATTERN, toAnchor)
    .replace(LEGACY_MULTI_CITATION_MARKER_PATTERN, '')
}

/**
 * Replaces each citation with the words that it links. This also works for an incomplete citation at the end of a text
 * that the AI is still writing.
 */
export function citationContentToPlainText(text: string): string {
  const toAnchor = (_marker: string, anchor: string) => anchor.trim()
  return text
    .replace(MULTI_CITATION_LINK_PATTERN, toAnchor)
    .replace(CITATION_LINK_PATTERN, toAnchor)
    .replace(LEGACY_MULTI_CITATION_ANCHOR_PATTERN, toAnchor)
    .replace(LEGACY_MULTI_CITATION_MARKER_PATTERN, '')
    .replace(LEGACY_CITATION_ANCHOR_PATTERN, (_marker, _key: string, anchor: string) => anchor.trim())
    .replace(LEGACY_CITATION_MARKER_PATTERN, '')
    .replace(UNFINISHED_CITATION_LINK_PATTERN, '$1')
    .replace(UNFINISHED_LEGACY_CITATION_PATTERN, '$1')
}

const MAX_REPAIRED_CITATION_WORDS = 12
const MAX_REPAIRED_CITATION_LENGTH = 180
/**
 * Matches what comes before a clause: a punctuation mark, or the beginning of the text, with the spaces after it.
 * Punctuation in the URL of a link doesn't count. Only the first 500 characters of a URL are checked, because a text
 * with thousands of full stops would otherwise take seconds.
 */
const CLAUSE_START = String.raw`(?:^|[.!?;:,\n](?<!\]\([^\s)]{0,500}.))[^\S\n]*`
const CLAUSE = String.raw`(?=[^\s.!?;:,])[^.!?;:,\n]*?\S`
/**
 * Matches a clause that is followed by the key of a source, such as "we went home [S3]" in "It rained, we went home
 * [S3]."
 */
const BARE_CITATION_REFERENCE_PATTERN = new RegExp(
  String.raw`(${CLAUSE_START})(${CLAUSE})\s+\[(S\d+)\](?!\(citation:)`,
  'g',
)
/**
 * Matches keys in brackets, such as "[S1]" or "[S1, S2]", with the space before them, so that "home [S1]." becomes
 * "home." A space after the brackets is always kept, because it can belong to the text: French has a space before "!",
 * and a word such as ".NET" begins with a full stop.
 */
const BARE_CITATION_GROUP_PATTERN = /(?:^|(?<!\s)\s+)\[S\d+(?:\s*[,;]\s*S\d+)*\](?!\(citation:)/g

/**
 * Some models write only a key after a sentence: "We went home [S3]." This function turns the words before the key into
 * a link to the source. Keys for which this isn't possible are removed.
 */
export function repairBareCitationReferences(text: string, citations: CitationKeys): string {
  const textWithBareKeys = unlinkCitationKeys(text)
  const repairedText = linkClausesBeforeKeys(textWithBareKeys, collectKeys(citations))
  return repairedText.replace(BARE_CITATION_GROUP_PATTERN, '')
}

/** Replaces markers whose only text is their key, such as `[S3](citation:S3)` and `[[S3]]`, by `[S3]`. */
function unlinkCitationKeys(text: string): string {
  return text
    .replace(CITATION_LINK_PATTERN, (marker, anchor: string, key: string) =>
      isCitationMarkerKey(anchor) ? `[${key}]` : marker,
    )
    .replace(LEGACY_CITATION_MARKER_PATTERN, '[$1]')
}

/**
 * Removes each key that follows a clause, such as the "[S3]" in "we went home [S3]". If the key belongs to a known
 * source, the last words of the clause become a link to that source.
 */
function linkClausesBeforeKeys(text: string, knownKeys: ReadonlySet<string>): string {
  return text.replace(BARE_CITATION_REFERENCE_PATTERN, (_match, clauseStart: string, clause: string, key: string) => {
    // The linked words of a citation can't contain brackets. So a clause that contains a link or another citation can't
    // be linked.
    const canBeAnchor = !/[[\]]/.test(clause) && /[\p{L}\p{Nd}]/u.test(clause)
    if (!knownKeys.has(key) || !canBeAnchor) return clauseStart + clause
    const anchorStart = getRepairedCitationAnchorStart(clause)
    return clauseStart + clause.slice(0, anchorStart) + createCitationLink(clause.slice(anchorStart), key)
  })
}

/**
 * Returns the position in the clause where the new link begins. The link covers the last words of the clause, up to a
 * maximum length.
 */
function getRepairedCitationAnchorStart(clause: string): number {
  const wordStarts = Array.from(clause.matchAll(/\S+/g), ({ index }) => index)
  const lastWordStarts = wordStarts.slice(-MAX_REPAIRED_CITATION_WORDS)
  const isShortEnough = (start: number) => clause.length - start <= MAX_REPAIRED_CITATION_LENGTH
  const lastWordStart = wordStarts.at(-1) ?? 0
  return lastWordStarts.find(isShortEnough) ?? lastWordStart
}

export const createCitationLink = (anchor: string, key: string) => `[${anchor}](citation:${key})`

const collectKeys = (citations: CitationKeys): ReadonlySet<string> => new Set(citations.map(({ key }) => key))

const isValidAnchor = (anchor: string) => anchor.length > 0 && anchor.length <= MAX_CITATION_ANCHOR_LENGTH
const isValidLegacyAnchor = (anchor: string) => isValidAnchor(anchor) && !anchor.includes('[[')
