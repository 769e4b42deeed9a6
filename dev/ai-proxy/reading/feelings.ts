import { type Feeling, feelingWords, negations, otherPronouns, writerPronouns } from '../words/feelings.ts'
import { isFirstName } from '../words/first-names.ts'
import { isRelationWord } from '../words/people.ts'
import { normalizedWords, splitIntoSentences } from './text.ts'

export const QUOTATION = /"[^"]*"|“[^”]*”|„[^“”]*[“”]|«[^»]*»|「[^」]*」/g

/** Finds the writer's feelings. Ignores the feelings of other people, quotations, and feelings that are negated. */
export function findFeelings(text: string): Set<Feeling> {
  const feelings = new Set<Feeling>()
  for (const sentence of splitIntoSentences(text)) {
    const words = normalizedWords(sentence.replace(QUOTATION, ' '))
    for (const { label: feeling, wordIndex } of feelingWords.find(words)) {
      const wordsBefore = words.slice(Math.max(0, wordIndex - 3), wordIndex)
      const isNegated = wordsBefore.some((word) => negations.has(word))
      if (!isNegated && belongsToWriter(words, wordIndex)) feelings.add(feeling)
    }
  }
  return feelings
}

/**
 * Returns whether a feeling is the writer's own. It belongs to the last person who is mentioned before it. If nobody is
 * mentioned, it belongs to the writer: "Slept badly, so tired and sad".
 */
function belongsToWriter(words: string[], feelingIndex: number): boolean {
  const isOtherPerson = (word: string) => otherPronouns.has(word) || isRelationWord(word) || isFirstName(word)
  const lastPerson = words
    .slice(0, feelingIndex + 1)
    .findLast((word) => writerPronouns.has(word) || isOtherPerson(word))
  return lastPerson === undefined || writerPronouns.has(lastPerson)
}
