import { expect, test } from 'vitest'
import { createSpelling } from './spelling.ts'

test('words are right in any of the languages that were set', async () => {
  const spelling = createSpelling()
  const words = ['Hello', 'wrold', 'don’t', 'colour', 'color', 'fietsen', 'שלום']
  expect(await spelling.misspelled(words)).toEqual(['wrold', 'colour', 'fietsen'])
  expect((await spelling.suggest('wrold'))[0]).toBe('world')

  await spelling.setLanguages(['en-GB', 'nl', 'no such language'])
  expect(await spelling.misspelled(words)).toEqual(['wrold', 'color'])
})

test('own words are right, also at the beginning of a sentence, until another journal brings others', async () => {
  const spelling = createSpelling()
  await spelling.setOwnWords(['zorblax'])
  expect(await spelling.misspelled(['zorblax', 'Zorblax', 'zorblaxes'])).toEqual(['zorblaxes'])
  await spelling.setOwnWords([])
  expect(await spelling.misspelled(['zorblax'])).toEqual(['zorblax'])
})
