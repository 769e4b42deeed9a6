/**
 * Finds the names of a moment's threads in the text of the moment, so that these words can become links to the threads.
 * Names inside longer words don't count.
 */

export interface EnrichmentAnchor {
  /** "T1" is the first thread of the moment, "T2" the second. */
  thread_key: string
  anchor_text: string
}

type NamedThread = { name: string | null }

/** Returns each spelling of a thread's name that occurs in the text, such as "Running" and "running". */
export function enrichmentAnchorCandidates(content: string, threads: NamedThread[]): EnrichmentAnchor[] {
  const lowerCaseContent = content.toLowerCase()
  return threads.flatMap((thread, index) => {
    const name = thread.name?.trim()
    // Most names don't occur in the text. Skip them here, because the regular expression is much slower.
    if (!name || !lowerCaseContent.includes(name.toLowerCase())) return []
    const spellings = new Set(Array.from(content.matchAll(wholeNamePattern(name)), ([match]) => match))
    return [...spellings].map((anchor_text) => ({ thread_key: `T${index + 1}`, anchor_text }))
  })
}

/** Matches a name in upper or lower case, but not inside a longer word. */
function wholeNamePattern(name: string): RegExp {
  const escapedName = name.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
  return new RegExp(String.raw`(?<![\p{L}\p{N}_])${escapedName}(?![\p{L}\p{N}_])`, 'giu')
}

/**
 * Returns the links that the AI has chosen. Leaves out duplicates, and links whose words aren't the name of the thread.
 */
export function constrainEnrichmentAnchors<Annotation extends EnrichmentAnchor>(
  content: string,
  threads: NamedThread[],
  annotations: Annotation[],
): Annotation[] {
  const keyOf = ({ thread_key, anchor_text }: EnrichmentAnchor) => `${thread_key} ${anchor_text}`
  const unusedKeys = new Set(enrichmentAnchorCandidates(content, threads).map(keyOf))
  const accepted: Annotation[] = []
  for (const annotation of annotations) {
    if (!unusedKeys.has(keyOf(annotation))) continue
    unusedKeys.delete(keyOf(annotation))
    accepted.push(annotation)
  }
  return accepted
}
