import { expect, test } from 'vitest'
import { isMandatoryVersionUpdate } from './version.ts'

test.each([
  ['1.4.2', '1.5.0', true],
  ['1.4.2', 'v2.0', true],
  ['v1.4.2', ' 1.5-beta ', true],
  ['1.9.0', '1.10.0', true],
  ['1.4.2', '1.4.3', false],
  ['1.4.2', '1.4.3-beta', false],
  ['2.0.0', '1.9.0', false],
  ['1.4.2', '2', false],
  ['1.4.2', 'release 2.0.0', false],
])('an update from %s to %s is mandatory: %s', (running, found, mandatory) => {
  expect(isMandatoryVersionUpdate(running, found)).toBe(mandatory)
})
