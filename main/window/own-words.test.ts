import { expect, test, vi } from 'vitest'
import { useTestJournal } from '#dev/test-journal.ts'
import { recomputeAppState, setDatabaseChecker } from '../app-state/app-state.ts'
import { initUserCache } from '../caches/user-cache.ts'
import { clearDEK } from '../crypto/unlocked-key.ts'
import { isDatabaseInitialized } from '../db/connection.ts'
import { addOwnWords } from '../db-ops/own-words.ts'
import { forgetOwnSpellingWordsWhenLocked, importAndApplyOwnSpellingWords } from './own-words.ts'
import { findMisspelledWords } from './spelling.ts'

vi.mock('../desktop.ts', () => ({ desktop: () => ({ recheckSpelling() {} }) }))
useTestJournal()

test("accepts the user's own words until the journal is locked", async () => {
  initUserCache()
  setDatabaseChecker(isDatabaseInitialized)
  recomputeAppState()
  forgetOwnSpellingWordsWhenLocked()
  addOwnWords(['Zebrastreifen'])
  importAndApplyOwnSpellingWords()
  expect(await findMisspelledWords(['Zebrastreifen'])).toEqual([])
  clearDEK()
  expect(await findMisspelledWords(['Zebrastreifen'])).toEqual(['Zebrastreifen'])
})
