/** Which words of a moment may become links to its threads: only the thread's own name, wherever it stands as a word. */

export interface EnrichmentAnchor {
  /** "T1" is the first of the moment's threads. */
  thread_key: string
  anchor_text: string
}

type NamedThread = { name: string | null }

/** Each way in which the text writes a name counts once. */
export function enrichmentAnchorCandidates(content: string, threads: NamedThread[]): EnrichmentAnchor[] {
  const lowerCase = content.toLowerCase()
  return threads.flatMap((thread, index) => {
    const name = thread.name?.trim()
    // The expression below looks at every letter, and most names stand nowhere.
    if (!name || !lowerCase.includes(name.toLowerCase())) return []
    const word = String.raw`(?<![\p{L}\p{N}_])${name.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')}(?![\p{L}\p{N}_])`
    const written = new Set(Array.from(content.matchAll(new RegExp(word, 'giu')), ([match]) => match))
    return [...written].map((anchor_text) => ({ thread_key: `T${index + 1}`, anchor_text }))
  })
}

/** What a model chose, without what it was not offered and without repeats. */
export function constrainEnrichmentAnchors<Annotation extends EnrichmentAnchor>(
  content: string,
  threads: NamedThread[],
  annotations: Annotation[],
): Annotation[] {
  const keyOf = ({ thread_key, anchor_text }: EnrichmentAnchor) => `${thread_key} ${anchor_text}`
  const offered = new Set(enrichmentAnchorCandidates(content, threads).map(keyOf))
  return annotations.filter((annotation) => offered.delete(keyOf(annotation)))
}
