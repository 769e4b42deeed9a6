import { normalizedWords, normalizeText } from './text.ts'

/** Words longer than this are random letters. It would take too long to compare them with all prefixes and suffixes. */
const MAX_WORD_LENGTH = 60

const LAST_CODE_BEFORE_CHINESE = 0x2e80

/** Returns whether a text is Chinese, and therefore has no spaces between its words. */
const startsWithChinese = (text: string) => text.charCodeAt(0) > LAST_CODE_BEFORE_CHINESE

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
  readonly #labelsByPrefix = new Map<string, Label[]>()
  readonly #labelsBySuffix = new Map<string, Label[]>()
  /**
   * The beginnings of all phrases. If the words read so far aren't among them, the search for a longer phrase can stop.
   */
  readonly #phraseStarts = new Set<string>()

  constructor(lists: Iterable<readonly [Label, string]>) {
    for (const [label, list] of lists) {
      for (const entry of list.trim().split(/\s+/)) this.#add(entry, label)
    }
  }

  #add(entry: string, label: Label) {
    const phrase = normalizeText(entry)
      .replace('*', '')
      .replace(/[_'’-]/g, ' ')
    let labels = this.#labelsByPhrase
    if (entry.endsWith('*')) labels = this.#labelsByPrefix
    else if (entry.startsWith('*')) labels = this.#labelsBySuffix
    labels.set(phrase, [...(labels.get(phrase) ?? []), label])

    for (let end = 1; end < phrase.length; end++) {
      // In Chinese, any character may be the end of a word.
      if (phrase[end] === ' ' || startsWithChinese(phrase)) this.#phraseStarts.add(phrase.slice(0, end))
    }
  }

  *find(words: string[]): Generator<{ label: Label; wordIndex: number; found: string }> {
    for (let wordIndex = 0; wordIndex < words.length; wordIndex++) {
      const { labels, length } = this.#findLongestAt(words, wordIndex)
      const found = words.slice(wordIndex, wordIndex + length).join(' ')
      for (const label of labels) yield { label, wordIndex, found }
      wordIndex += length - 1
    }
  }

  /** Finds the longest phrase that begins with the given word. `length` is its number of words. */
  #findLongestAt(words: string[], wordIndex: number): { labels: Label[]; length: number } {
    let longest: { labels: Label[]; length: number } | undefined
    let phrase = ''
    for (let length = 1; wordIndex + length <= words.length; length++) {
      const word = words[wordIndex + length - 1] ?? ''
      phrase += phrase && !startsWithChinese(word) ? ` ${word}` : word
      const labels = this.#labelsByPhrase.get(phrase) ?? this.#findSingular(phrase)
      if (labels) longest = { labels, length }
      if (!this.#phraseStarts.has(phrase)) break
    }
    return longest ?? { labels: this.#findByPrefixOrSuffix(words[wordIndex] ?? ''), length: 1 }
  }

  #findSingular(phrase: string): Label[] | undefined {
    return phrase.endsWith('s') ? this.#labelsByPhrase.get(phrase.slice(0, -1)) : undefined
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
