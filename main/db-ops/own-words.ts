import type { OwnWordRow } from '#db/records/local-state.ts'
import { getDatabase } from '../db/connection.ts'

/** The words that the user has added to the dictionary: names of people, mostly. */
export const readOwnWords = () => getDatabase().prepare<[], string>('select word from own_words').pluck().all()

export function addOwnWords(words: string[]): void {
  const add = getDatabase().prepare<OwnWordRow>('insert or ignore into own_words values (@word)')
  getDatabase().transaction(() => words.forEach((word) => void add.run({ word })))()
}
