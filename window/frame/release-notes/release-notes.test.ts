import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Backend, startBackend } from '#dev/backend/server.ts'
import { readReleaseNotes } from '#dev/release-notes.ts'
import { fetchReleaseImage, fetchReleaseNotes, validateReleaseNotes } from './release-notes.ts'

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

test('loads the published notes of the given version, and their images', async () => {
  expect((await publish('1.2.0')).status).toBe(200)
  expect((await publish('1.2.0')).status).toBe(200) // publishing the same version again replaces its notes
  expect(await fetchReleaseNotes(backend, '1.3.0', signal)).toBeNull()
  const notes = await fetchReleaseNotes(backend, '1.2.0', signal)
  expect(notes?.highlights).toHaveLength(3)
  expect(notes?.body).not.toContain('search.webp')

  const image = await fetchReleaseImage(backend, notes?.screenshots[0]?.path ?? '', signal)
  expect(image.type).toBe('image/webp')
  await expect(fetchReleaseImage(backend, '1.2.0/none.webp', signal)).rejects.toThrow()
})

const createImage = (path: string) => ({ path, alt: 'A day', caption: 'A day' })
const hash = 'a1'.repeat(32)
const validNotes = {
  version: '1.2.0',
  channel: 'stable',
  status: 'published',
  title: 'New',
  summary: 'New',
  body: 'New',
  published_at: '2026-10-22T10:00:00Z',
  highlights: ['One'],
  screenshots: [createImage(`1.2.0/a-day-${hash}.png`)],
}

test.each([
  ['all fields', {}, true],
  ['no images', { screenshots: [] }, true],
  ['another version', { version: '1.2.1', screenshots: [] }, false],
  ['the beta channel', { channel: 'beta' }, false],
  ['a blank title', { title: ' ' }, false],
  ['no highlights', { highlights: [] }, false],
  ['six highlights', { highlights: Array(6).fill('One') }, false],
  ['an invalid date', { published_at: 'soon' }, false],
  ['an image of another version', { screenshots: [createImage(`1.1.0/a-day-${hash}.png`)] }, false],
  [
    'an invalid hash in the name of an image',
    { screenshots: [createImage(`1.2.0/a-day-${hash.toUpperCase()}.png`)] },
    false,
  ],
  ['an SVG image, which could contain scripts', { screenshots: [createImage(`1.2.0/a-day-${hash}.svg`)] }, false],
  ['the same image twice', { screenshots: [...validNotes.screenshots, ...validNotes.screenshots] }, false],
])('validates notes with %s', (_case, change, isValid) => {
  expect(validateReleaseNotes({ ...validNotes, ...change }, '1.2.0') !== null).toBe(isValid)
})
