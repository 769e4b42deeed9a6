/*
 * Checks where the program's folders are for given and for real system values, and which
 * attachment ids are refused.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { getAppDataPath, getAttachmentPath, getWindowDataPath, resolveAppDataPath } from './paths.ts'

// Without this, the stubbed HOME would still be set in later tests.
afterEach(() => void vi.unstubAllEnvs())

test('the journal is in the folder where each system stores the data of programs', () => {
  expect(resolveAppDataPath('/home/a', 'linux', false)).toBe('/home/a/.config/orvale')
  expect(resolveAppDataPath('/Users/a', 'darwin', true)).toBe('/Users/a/Library/Application Support/orvale-local-dev')
  expect(resolveAppDataPath('C:\\Users\\a', 'win32', false)).toBe('C:\\Users\\a\\AppData\\Local\\orvale')
})

test('the browser profile and the logs are not inside the journal folder, which can be deleted', () => {
  // On Linux, `homedir()` reads HOME, so this decides both paths below. They also need `isDev` to
  // be true.
  vi.stubEnv('HOME', '/home/b')
  expect(getAppDataPath()).toBe('/home/b/.config/orvale-local-dev')
  expect(getWindowDataPath()).toBe('/home/b/.config/orvale-window-local-dev')
})

test('only a UUID can be the name of an attachment file', () => {
  const id = '0b7e2a52-5d0c-4b57-9a55-7b1f3f9d6a10'
  expect(getAttachmentPath(id)).toMatch(new RegExp(`/data/attachments/${id}\\.ovat$`))
  // The second and third ids begin with a valid UUID, so a check of the beginning alone would
  // accept them.
  for (const invalidId of ['../../user-cache', `${id}/..`, `${id}\n`, '']) {
    expect(() => getAttachmentPath(invalidId)).toThrow('Invalid attachment id')
  }
})
