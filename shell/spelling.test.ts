import { expect, test } from 'vitest'
import { createSpellingChecker } from './spelling.ts'

test('accepts words of all languages that were set', async () => {
  const spelling = createSpellingChecker()
  const words = ['Hello', 'wrold', 'don’t', 'colour', 'color', 'fietsen', 'שלום']
  expect(await spelling.findMisspelled(words)).toEqual(['wrold', 'colour', 'fietsen'])
  expect((await spelling.suggest('wrold'))[0]).toBe('world')

  await spelling.setLanguages(['en-GB', 'nl', 'no such language'])
  expect(await spelling.findMisspelled(words)).toEqual(['wrold', 'color'])
})

test("accepts the user's own words, also capitalised, until they are replaced", async () => {
  const spelling = createSpellingChecker()
  await spelling.setOwnWords(['zorblax'])
  expect(await spelling.findMisspelled(['zorblax', 'Zorblax', 'zorblaxes'])).toEqual(['zorblaxes'])
  await spelling.setOwnWords([])
  expect(await spelling.findMisspelled(['zorblax'])).toEqual(['zorblax'])
})
