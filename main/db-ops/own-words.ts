import type { OwnWordRow } from '#db/records/local-state.ts'
import { db } from '../db/connection.ts'

/** The words that the user has added to the dictionary: names of people, mostly. */
export const readOwnWords = () => db().prepare<[], string>('select word from own_words').pluck().all()

export function addOwnWords(words: string[]): void {
  const add = db().prepare<OwnWordRow>('insert or ignore into own_words values (@word)')
  db().transaction(() => words.forEach((word) => void add.run({ word })))()
}
