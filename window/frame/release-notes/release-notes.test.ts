import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Backend, startBackend } from '#dev/backend/server.ts'
import { readReleaseNotes } from '#dev/release-notes.ts'
import { fetchReleaseNotes, fetchReleasePicture, validateReleaseNotes } from './release-notes.ts'

let backend: Backend

beforeAll(async () => {
  backend = await startBackend({ port: 0 })
})
afterAll(() => backend?.close())

const publish = (version: string) =>
  fetch(`${backend.url}/dev/releases`, {
    method: 'PUT',
    body: JSON.stringify(readReleaseNotes('dev/release-notes/notes.md', version)),
  })
const { signal } = new AbortController()

test('published notes are read with their pictures, and only those of the version that runs', async () => {
  expect((await publish('1.2.0')).status).toBe(200)
  expect((await publish('1.2.0')).status).toBe(200) // a correction
  expect(await fetchReleaseNotes(backend, '1.3.0', signal)).toBeNull()
  const notes = await fetchReleaseNotes(backend, '1.2.0', signal)
  expect(notes?.highlights).toHaveLength(3)
  expect(notes?.body).not.toContain('search.webp')

  const picture = await fetchReleasePicture(backend, notes?.screenshots[0]?.path ?? '', signal)
  expect(picture.type).toBe('image/webp')
  await expect(fetchReleasePicture(backend, '1.2.0/none.webp', signal)).rejects.toThrow()
})

const picture = (path: string) => ({ path, alt: 'A day', caption: 'A day' })
const hash = 'a1'.repeat(32)
const complete = {
  version: '1.2.0',
  channel: 'stable',
  status: 'published',
  title: 'New',
  summary: 'New',
  body: 'New',
  published_at: '2026-10-22T10:00:00Z',
  highlights: ['One'],
  screenshots: [picture(`1.2.0/a-day-${hash}.png`)],
}

test.each([
  ['complete notes', {}, true],
  ['no pictures', { screenshots: [] }, true],
  ['another version', { version: '1.2.1', screenshots: [] }, false],
  ['a beta', { channel: 'beta' }, false],
  ['a blank title', { title: ' ' }, false],
  ['no highlight', { highlights: [] }, false],
  ['six highlights', { highlights: Array(6).fill('One') }, false],
  ['no date', { published_at: 'soon' }, false],
  ['a picture of another version', { screenshots: [picture(`1.1.0/a-day-${hash}.png`)] }, false],
  ['a picture by a false name', { screenshots: [picture(`1.2.0/a-day-${hash.toUpperCase()}.png`)] }, false],
  ['a drawing with scripts', { screenshots: [picture(`1.2.0/a-day-${hash}.svg`)] }, false],
  ['a picture twice', { screenshots: [...complete.screenshots, ...complete.screenshots] }, false],
])('%s', (_case, change, isValid) => {
  expect(validateReleaseNotes({ ...complete, ...change }, '1.2.0') !== null).toBe(isValid)
})
