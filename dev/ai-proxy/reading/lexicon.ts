import { normalizedWords, normalizeText } from './text.ts'

/** Longer words are only random letters. Comparing them with all prefixes and suffixes would take too long. */
const MAX_WORD_LENGTH = 60

/** Returns whether a text is in a script without spaces between words, such as Chinese. */
const isUnspaced = (text: string) => text.charCodeAt(0) > 0x2e80
const isWordEnd = (key: string, end: number) => key[end] === ' ' || isUnspaced(key)

/**
 * Finds the words and phrases of several lists in a text. Each list has a label. Capital letters and accents don't
 * matter. In a list:
 *
 * - Spaces separate the words.
 * - "_" stands for a space within a phrase.
 * - "*" stands for any beginning or ending: "klavier*" and "*stunde" both match "Klavierstunde".
 * - A singular also matches its plural.
 *
 * If a phrase matches, its words don't match separately.
 */
export class Lexicon<Label> {
  readonly #labelsByPhrase = new Map<string, Label[]>()
  /** The beginnings of all phrases. The search stops as soon as no phrase can follow. */
  readonly #phraseStarts = new Set<string>()
  readonly #labelsByPrefix = new Map<string, Label[]>()
  readonly #labelsBySuffix = new Map<string, Label[]>()

  constructor(lists: Iterable<readonly [Label, string]>) {
    for (const [label, list] of lists) {
      for (const entry of list.trim().split(/\s+/)) {
        const entries = entry.endsWith('*')
          ? this.#labelsByPrefix
          : entry.startsWith('*')
            ? this.#labelsBySuffix
            : this.#labelsByPhrase
        const key = normalizeText(entry)
          .replace('*', '')
          .replace(/[_'’-]/g, ' ')
        entries.set(key, [...(entries.get(key) ?? []), label])
        for (let end = 1; end < key.length; end++) if (isWordEnd(key, end)) this.#phraseStarts.add(key.slice(0, end))
      }
    }
  }

  /** Yields each match with the index of its first word. */
  *find(words: string[]): Generator<{ label: Label; wordIndex: number; found: string }> {
    for (let wordIndex = 0; wordIndex < words.length; wordIndex++) {
      const { labels, length } = this.#longestPhraseAt(words, wordIndex)
      const found = words.slice(wordIndex, wordIndex + length).join(' ')
      for (const label of labels) yield { label, wordIndex, found }
      wordIndex += length - 1
    }
  }

  #longestPhraseAt(words: string[], wordIndex: number): { labels: Label[]; length: number } {
    let best: { labels: Label[]; length: number } = { labels: [], length: 1 }
    let phrase = ''
    for (let length = 1; wordIndex + length <= words.length; length++) {
      const word = words[wordIndex + length - 1] ?? ''
      phrase += phrase && !isUnspaced(word) ? ` ${word}` : word
      const labels =
        this.#labelsByPhrase.get(phrase) ??
        (phrase.endsWith('s') ? this.#labelsByPhrase.get(phrase.slice(0, -1)) : undefined)
      if (labels) best = { labels, length }
      if (!this.#phraseStarts.has(phrase)) break
    }
    return best.labels.length > 0 ? best : { labels: this.#findByPrefixOrSuffix(words[wordIndex] ?? ''), length: 1 }
  }

  #findByPrefixOrSuffix(word: string): Label[] {
    if (word.length > MAX_WORD_LENGTH) return []
    for (let length = 4; this.#labelsByPrefix.size > 0 && length <= word.length; length++) {
      const labels = this.#labelsByPrefix.get(word.slice(0, length))
      if (labels) return labels
    }
    for (let length = 1; this.#labelsBySuffix.size > 0 && length <= word.length; length++) {
      const labels = this.#labelsBySuffix.get(word.slice(-length))
      if (labels) return labels
    }
    return []
  }

  labelsIn(text: string): Set<Label> {
    return new Set(Array.from(this.find(normalizedWords(text)), ({ label }) => label))
  }

  matches(text: string): boolean {
    return !this.find(normalizedWords(text)).next().done
  }
}
