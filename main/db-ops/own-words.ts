import type { OwnWordRow } from '#db/records/local-state.ts'
import { getDatabase } from '../db/connection.ts'

/** Returns the words that the user has added to the spelling dictionary. */
export function readOwnWords(): string[] {
  return getDatabase().prepare<[], string>('select word from own_words').pluck().all()
}

export function addOwnWords(words: string[]): void {
  const insert = getDatabase().prepare<OwnWordRow>('insert or ignore into own_words values (@word)')
  getDatabase().transaction(() => {
    for (const word of words) insert.run({ word })
  })()
}
