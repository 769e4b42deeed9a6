import { expect, test, vi } from 'vitest'
import { applySpellcheckerLanguages, findMisspelledWords } from './spelling.ts'

const recheckSpelling = vi.hoisted(() => vi.fn())
vi.mock('../desktop.ts', () => ({ desktop: () => ({ recheckSpelling }) }))

test("without a dictionary for the user's language, no word counts as misspelled", async () => {
  applySpellcheckerLanguages(['en-US', 'no such language'])
  await vi.waitFor(() => expect(recheckSpelling).toHaveBeenCalledTimes(1))
  expect(await findMisspelledWords(['Zebrastreifen'])).toEqual(['Zebrastreifen'])

  applySpellcheckerLanguages(['no such language'])
  await vi.waitFor(() => expect(recheckSpelling).toHaveBeenCalledTimes(2))
  expect(await findMisspelledWords(['Zebrastreifen'])).toEqual([])
})
