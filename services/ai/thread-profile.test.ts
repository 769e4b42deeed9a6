/*
 * Checks that surrounding spaces are removed before the limit of 500 tokens applies, and that an
 * invalid profile throws.
 */
import { expect, test } from 'vitest'
import { validateThreadProfile } from './thread-profile.ts'

const ERROR = 'Thread profile must be nonempty and at most 500 tokens'

test.each([
  ['accepts 500 tokens, and removes surrounding spaces', ` ${'word '.repeat(500)}`, 'word '.repeat(500).trim()],
  ['rejects 501 tokens', 'word '.repeat(501), null],
  ['rejects a profile that contains only white space', ' \n ', null],
])('%s', (_case, profile, expected) => {
  // Null marks a profile that must be rejected.
  if (expected) expect(validateThreadProfile(profile)).toBe(expected)
  else expect(() => validateThreadProfile(profile)).toThrow(ERROR)
})
