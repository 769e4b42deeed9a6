import { denials, type Feeling, feelings, others, writer } from '../words/feelings.ts'
import { isFirstName } from '../words/first-names.ts'
import { isRelative } from '../words/people.ts'
import { sentencesOf, wordsOf } from './text.ts'

export const QUOTED = /"[^"]*"|“[^”]*”|„[^“”]*[“”]|«[^»]*»|「[^」]*」/g

/** What the writer felt: not what somebody else did, nor what stands in quotation marks or is denied. */
export function feelingsIn(text: string): Set<Feeling> {
  const felt = new Set<Feeling>()
  for (const sentence of sentencesOf(text)) {
    const words = wordsOf(sentence.replace(QUOTED, ' '))
    for (const { label, at } of feelings.find(words)) {
      const isDenied = words.slice(Math.max(0, at - 3), at).some((word) => denials.has(word))
      if (!isDenied && isWriters(words, at)) felt.add(label)
    }
  }
  return felt
}

/** "Slept badly, so tired and sad": where nobody is named, a diary speaks of its writer. */
function isWriters(words: string[], feelingAt: number): boolean {
  const who = words
    .slice(0, feelingAt + 1)
    .findLast((word) => writer.has(word) || others.has(word) || isRelative(word) || isFirstName(word))
  return who === undefined || writer.has(who)
}
