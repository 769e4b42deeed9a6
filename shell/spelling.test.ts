import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createSpelling } from './spelling.ts'

const ownWordsFile = join(mkdtempSync(join(tmpdir(), 'words-')), 'own-words.txt')

test('words are right in any of the languages that were set', async () => {
  const spelling = createSpelling({ ownWordsFile })
  const words = ['Hello', 'wrold', 'don’t', 'colour', 'color', 'fietsen', 'שלום']
  expect(await spelling.misspelled(words)).toEqual(['wrold', 'colour', 'fietsen'])
  expect((await spelling.suggest('wrold'))[0]).toBe('world')

  await spelling.setLanguages(['en-GB', 'nl', 'no such language'])
  expect(await spelling.misspelled(words)).toEqual(['wrold', 'color'])
})

test('own words last, also at the beginning of a sentence, until the journal they came from is gone', async () => {
  await createSpelling({ ownWordsFile }).addWord('zorblax')
  const later = createSpelling({ ownWordsFile })
  expect(await later.misspelled(['zorblax', 'Zorblax', 'zorblaxes'])).toEqual(['zorblaxes'])
  await later.addWord('zorblax')
  expect(readFileSync(ownWordsFile, 'utf8')).toBe('zorblax\n')

  rmSync(ownWordsFile)
  await later.setLanguages(['en-US'])
  expect(await later.misspelled(['zorblax'])).toEqual(['zorblax'])
})
