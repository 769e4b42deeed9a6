/**
 * The places where a text written by AI names its sources:
 *
 *     We went to [the lake](citation:S3).
 *
 * The words in brackets are the anchor, "S3" the key of a source in the list that is stored beside the text. Older texts
 * hold `[[S3|the lake]]` and `[[S3]]`, which are still read. A marker names one source; those with several are never kept.
 * Models write all of this with mistakes, so a text is put in order before it is stored, and again when it is shown.
 */

import {
  isCitationMarkerKey,
  MAX_CITATION_ANCHOR_LENGTH,
  type ReflectionCitation,
  sanitizeReflectionCitations,
} from './citations.ts'

/**
 * The first bracket that is still open, where a link begins. Looked for behind each bracket, the end of a link would hold up
 * the program for seconds when a model falls into a loop and writes thousands of them.
 */
export const OPEN_BRACKET = String.raw`\[(?<!\[[^\]\r\n]*?\[)`
const ANCHOR = String.raw`${OPEN_BRACKET}([^\]\r\n]*?)\]`
const KEYS = String.raw`S\d+(?:\s*,\s*S\d+)+`
export const CITATION_LINK_PATTERN = new RegExp(String.raw`${ANCHOR}\(citation:(S\d+)\)`, 'g')
export const MULTI_CITATION_LINK_PATTERN = new RegExp(String.raw`${ANCHOR}\(citation:${KEYS}\)`, 'g')
const UNFINISHED_CITATION_LINK_PATTERN = new RegExp(String.raw`${ANCHOR}\(citation:S\d*$`, 'gm')
export const LEGACY_CITATION_ANCHOR_PATTERN = /\[\[(S\d+)\|(.*?)\]\]/g
export const LEGACY_CITATION_MARKER_PATTERN = /\[\[(S\d+)\]\]/g
export const LEGACY_MULTI_CITATION_ANCHOR_PATTERN = new RegExp(String.raw`\[\[${KEYS}\|(.*?)\]\]`, 'g')
export const LEGACY_MULTI_CITATION_MARKER_PATTERN = new RegExp(String.raw`\[\[${KEYS}\]\]`, 'g')

/** Only the keys count. */
type ListedCitations = readonly Pick<ReflectionCitation, 'key'>[]

export interface CitationAnchorMarker {
  key: string
  anchor: string
}

/** The markers that cover words, in the order of the text. */
export function getCitationAnchorMarkers(text: string): CitationAnchorMarker[] {
  const links = [...text.matchAll(CITATION_LINK_PATTERN)]
    .map(({ 1: anchor = '', 2: key = '', index }) => ({ key, anchor: anchor.trim(), index }))
    .filter(({ anchor }) => isValidAnchor(anchor))
  const legacy = [...text.matchAll(LEGACY_CITATION_ANCHOR_PATTERN)]
    .map(({ 1: key = '', 2: anchor = '', index }) => ({ key, anchor: anchor.trim(), index }))
    .filter(({ anchor }) => isValidLegacyAnchor(anchor))
  return [...links, ...legacy].sort((a, b) => a.index - b.index).map(({ key, anchor }) => ({ key, anchor }))
}

/** The keys of all sources that a text names, with words or without. */
export function getCitationMarkerKeys(text: string): Set<string> {
  const bare = [...text.matchAll(LEGACY_CITATION_MARKER_PATTERN)].map(([, key = '']) => key)
  return new Set([...getCitationAnchorMarkers(text).map(({ key }) => key), ...bare])
}

export function filterCitationsForContent(text: string, citations: ReflectionCitation[]): ReflectionCitation[] {
  const named = getCitationMarkerKeys(text)
  return named.size > 0 ? sanitizeReflectionCitations(citations.filter(({ key }) => named.has(key))) : []
}

/** A source is linked once; its other mentions become plain words. Where both forms name it, the older one gives way. */
export function keepFirstCitationLinkPerKey(text: string): string {
  const seen = new Set<string>()
  const keepFirst = (marker: string, key: string, anchor: string) => {
    if (seen.has(key)) return citationContentToPlainText(anchor)
    seen.add(key)
    return marker
  }
  return text
    .replace(CITATION_LINK_PATTERN, (marker: string, written: string, key: string) => {
      const anchor = written.trim()
      return isValidAnchor(anchor) ? keepFirst(marker, key, anchor) : marker
    })
    .replace(LEGACY_CITATION_ANCHOR_PATTERN, (marker: string, key: string, written: string) => {
      const anchor = written.trim()
      return isValidLegacyAnchor(anchor) ? keepFirst(marker, key, anchor) : marker
    })
}

/** Leaves only markers that lead to one of these sources; of the others their words stay. */
export function stripUnresolvedCitationMarkers(text: string, citations: ListedCitations): string {
  const listed = keysOf(citations)
  return text
    .replace(MULTI_CITATION_LINK_PATTERN, (_marker, anchor: string) => citationContentToPlainText(anchor))
    .replace(LEGACY_MULTI_CITATION_ANCHOR_PATTERN, (_marker, anchor: string) => citationContentToPlainText(anchor))
    .replace(LEGACY_MULTI_CITATION_MARKER_PATTERN, '')
    .replace(CITATION_LINK_PATTERN, (_marker, written: string, key: string) => {
      const anchor = written.trim()
      return listed.has(key) && isValidAnchor(anchor) ? citationLink(anchor, key) : citationContentToPlainText(anchor)
    })
    .replace(LEGACY_CITATION_ANCHOR_PATTERN, (_marker, key: string, written: string) => {
      const anchor = written.trim()
      return listed.has(key) && isValidLegacyAnchor(anchor)
        ? `[[${key}|${anchor}]]`
        : citationContentToPlainText(anchor)
    })
    .replace(LEGACY_CITATION_MARKER_PATTERN, (marker, key: string) => (listed.has(key) ? marker : ''))
}

/** A text without its markers, also while the last of them is still being written. */
export function citationContentToPlainText(text: string): string {
  const anchorAlone = (_marker: string, anchor: string) => anchor.trim()
  return text
    .replace(MULTI_CITATION_LINK_PATTERN, anchorAlone)
    .replace(CITATION_LINK_PATTERN, anchorAlone)
    .replace(LEGACY_MULTI_CITATION_ANCHOR_PATTERN, anchorAlone)
    .replace(LEGACY_MULTI_CITATION_MARKER_PATTERN, '')
    .replace(LEGACY_CITATION_ANCHOR_PATTERN, (_marker, _key: string, anchor: string) => anchor.trim())
    .replace(LEGACY_CITATION_MARKER_PATTERN, '')
    .replace(UNFINISHED_CITATION_LINK_PATTERN, '$1')
    .replace(/\[\[S\d+(?:\s*,\s*S\d+)*\|((?:(?!\]\]).)*)$/gm, '$1')
}

const MAX_REPAIRED_CITATION_WORDS = 12
const MAX_REPAIRED_CITATION_LENGTH = 180
/**
 * Part of a sentence, from the punctuation before it, that ends in a bare `[S3]`. The target of a link holds no sentence; how
 * far back it may begin is limited, or thousands of full stops would take seconds.
 */
const BARE_CITATION_REFERENCE_PATTERN =
  /((?:^|[.!?;:,\n](?<!\]\([^\s)]{0,500}.))[^\S\n]*)(?=[^\s.!?;:,])([^.!?;:,\n]*?\S)\s+\[(S\d+)\](?!\(citation:)/g
/** With the blank before it. All others are the writer's: French has one before a colon, and ".NET" begins with a full stop. */
const BARE_CITATION_GROUP_PATTERN = /(?:^|(?<!\s)\s+)\[S\d+(?:\s*[,;]\s*S\d+)*\](?!\(citation:)/g

/** Some models put the bare key behind a sentence. The words before it then become its anchor. */
export function repairBareCitationReferences(text: string, citations: ListedCitations): string {
  const listed = keysOf(citations)
  return text
    .replace(CITATION_LINK_PATTERN, (marker, anchor: string, key: string) =>
      isCitationMarkerKey(anchor) ? `[${key}]` : marker,
    )
    .replace(LEGACY_CITATION_MARKER_PATTERN, '[$1]')
    .replace(BARE_CITATION_REFERENCE_PATTERN, (_match, boundary: string, clause: string, key: string) => {
      // An anchor can't hold brackets, so words with a link or a marker among them are left alone.
      const canBeLinked = listed.has(key) && !/[[\]]/.test(clause) && /[\p{L}\p{Nd}]/u.test(clause)
      if (!canBeLinked) return boundary + clause
      const start = getRepairedCitationAnchorStart(clause)
      return boundary + clause.slice(0, start) + citationLink(clause.slice(start), key)
    })
    .replace(BARE_CITATION_GROUP_PATTERN, '')
}

/** The last words of the clause, as many as make a link of sensible length. */
function getRepairedCitationAnchorStart(clause: string): number {
  const starts = [...clause.matchAll(/\S+/g)].map(({ index }) => index).slice(-MAX_REPAIRED_CITATION_WORDS)
  return starts.find((start) => clause.length - start <= MAX_REPAIRED_CITATION_LENGTH) ?? starts.at(-1) ?? 0
}

export const citationLink = (anchor: string, key: string) => `[${anchor}](citation:${key})`

const keysOf = (citations: ListedCitations): ReadonlySet<string> => new Set(citations.map(({ key }) => key))

const isValidAnchor = (anchor: string) => anchor.length > 0 && anchor.length <= MAX_CITATION_ANCHOR_LENGTH
const isValidLegacyAnchor = (anchor: string) => isValidAnchor(anchor) && !anchor.includes('[[')
