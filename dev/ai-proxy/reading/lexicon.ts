import { folded, wordsOf } from './text.ts'

/** What is longer was typed by a cat. */
const LONGEST_WORD = 60

/** Chinese has no blanks, and the segmenter may cut a phrase into more words than the list does. */
const isUnspaced = (text: string) => text.charCodeAt(0) > 0x2e80
const isPart = (key: string, end: number) => key[end] === ' ' || isUnspaced(key)

/**
 * Finds the words of a list in a text, whatever their case and accents. In a list, words are parted by blanks, "_" stands for
 * a blank inside a phrase, and "*" for any ending or beginning: "klavier*" and "*stunde" find "Klavierstunde". A plural is found by its singular. Where a longer phrase stands, its words
 * don't count by themselves.
 */
export class Lexicon<Label> {
  readonly #whole = new Map<string, Label[]>()
  /** How phrases begin, so that a search need not go on behind every word. */
  readonly #phrases = new Set<string>()
  readonly #begun = new Map<string, Label[]>()
  readonly #ended = new Map<string, Label[]>()

  constructor(lists: Iterable<readonly [Label, string]>) {
    for (const [label, list] of lists) {
      for (const entry of list.trim().split(/\s+/)) {
        const entries = entry.endsWith('*') ? this.#begun : entry.startsWith('*') ? this.#ended : this.#whole
        const key = folded(entry)
          .replace('*', '')
          .replace(/[_'’-]/g, ' ')
        entries.set(key, [...(entries.get(key) ?? []), label])
        for (let end = 1; end < key.length; end++) if (isPart(key, end)) this.#phrases.add(key.slice(0, end))
      }
    }
  }

  /** Each find with the place of its first word. */
  *find(words: string[]): Generator<{ label: Label; at: number; found: string }> {
    for (let at = 0; at < words.length; at++) {
      const { labels, length } = this.#longest(words, at)
      const found = words.slice(at, at + length).join(' ')
      for (const label of labels) yield { label, at, found }
      at += length - 1
    }
  }

  #longest(words: string[], at: number): { labels: Label[]; length: number } {
    let best: { labels: Label[]; length: number } = { labels: [], length: 1 }
    let phrase = ''
    for (let length = 1; at + length <= words.length; length++) {
      const word = words[at + length - 1] ?? ''
      phrase += phrase && !isUnspaced(word) ? ` ${word}` : word
      const labels =
        this.#whole.get(phrase) ?? (phrase.endsWith('s') ? this.#whole.get(phrase.slice(0, -1)) : undefined)
      if (labels) best = { labels, length }
      if (!this.#phrases.has(phrase)) break
    }
    return best.labels.length > 0 ? best : { labels: this.#byPart(words[at] ?? ''), length: 1 }
  }

  #byPart(word: string): Label[] {
    if (word.length > LONGEST_WORD) return []
    for (let length = 4; this.#begun.size > 0 && length <= word.length; length++) {
      const labels = this.#begun.get(word.slice(0, length))
      if (labels) return labels
    }
    for (let length = 1; this.#ended.size > 0 && length <= word.length; length++) {
      const labels = this.#ended.get(word.slice(-length))
      if (labels) return labels
    }
    return []
  }

  labelsIn(text: string): Set<Label> {
    return new Set(Array.from(this.find(wordsOf(text)), ({ label }) => label))
  }

  isIn(text: string): boolean {
    return !this.find(wordsOf(text)).next().done
  }
}
