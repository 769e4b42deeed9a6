import { expect, test, vi } from 'vitest'
import { applySpellcheckerLanguages, findMisspelledWords } from './spelling.ts'

const recheckSpelling = vi.hoisted(() => vi.fn())
vi.mock('../desktop.ts', () => ({ desktop: () => ({ recheckSpelling }) }))

test('a diary in a language without a dictionary is not checked in another one', async () => {
  applySpellcheckerLanguages(['en-US', 'no such language'])
  await vi.waitFor(() => expect(recheckSpelling).toHaveBeenCalledTimes(1))
  expect(await findMisspelledWords(['Zebrastreifen'])).toEqual(['Zebrastreifen'])

  applySpellcheckerLanguages(['no such language'])
  await vi.waitFor(() => expect(recheckSpelling).toHaveBeenCalledTimes(2))
  expect(await findMisspelledWords(['Zebrastreifen'])).toEqual([])
})
