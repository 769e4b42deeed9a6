import { expect, test } from 'vitest'
import { validateThreadProfile } from './thread-profile.ts'

const REFUSED = 'Thread profile must be nonempty and at most 500 tokens'

test.each([
  ['one that is exactly as long as it may be', ` ${'word '.repeat(500)}`, 'word '.repeat(500).trim()],
  ['one token more', 'word '.repeat(501), null],
  ['only blanks', ' \n ', null],
])('of profiles: %s', (_case, profile, kept) => {
  if (kept) expect(validateThreadProfile(profile)).toBe(kept)
  else expect(() => validateThreadProfile(profile)).toThrow(REFUSED)
})
