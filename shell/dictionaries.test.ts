import { expect, test, vi } from 'vitest'
import { loadDictionary } from './dictionaries.ts'

// Pretends that these dictionaries are installed. Each one contains only its own path.
vi.mock('node:fs', () => ({
  readdirSync: () => ['de_AT.dic', 'de_DE.dic', 'pt_BR.dic', 'pt_PT.dic', 'sv_FI.dic', 'sv_SE.dic'],
  existsSync: () => true,
  readFileSync: (path: string) => Buffer.from(`SET UTF-8\n${path}`),
}))

test.each([
  ['de', 'de_DE'],
  ['pt', 'pt_PT'],
  ['sv', 'sv_SE'],
  ['sv-FI', 'sv_FI'],
])('the dictionary for "%s" is %s', (language, name) => {
  expect(String(loadDictionary(language)?.dic)).toContain(`/${name}.dic`)
})
