/** The notes that the team publishes for a version. They come from outside, so nothing in them is taken on trust. */

import { z } from 'zod'
import type { backendConfig } from '../../account/session/backend-client.ts'

type BackendEndpoint = typeof backendConfig.supabase

const VERSION = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)$/
const PICTURE_PATH = /^\d+\.\d+\.\d+\/[a-z0-9][a-z0-9-]*-[a-f0-9]{64}\.(png|jpg|webp)$/
const REQUEST_TIMEOUT_MS = 8000
const LONGEST_ANSWER = 100_000

const written = (longest: number) =>
  z
    .string()
    .max(longest)
    .refine((text) => text.trim() !== '')

const pictureSchema = z.object({
  path: z.string().regex(PICTURE_PATH),
  alt: written(500),
  caption: written(500),
})

const releaseNotesSchema = z
  .object({
    version: z.string().regex(VERSION),
    channel: z.literal('stable'),
    status: z.literal('published'),
    title: written(120),
    summary: written(500),
    body: written(50_000),
    published_at: written(100).refine((time) => !Number.isNaN(Date.parse(time))),
    highlights: z.array(written(200)).min(1).max(5),
    screenshots: z.array(pictureSchema).max(10),
  })
  .refine(({ version, screenshots }) => screenshots.every(({ path }) => path.startsWith(`${version}/`)))
  .refine(({ screenshots }) => new Set(screenshots.map(({ path }) => path)).size === screenshots.length)

export type ReleaseNotes = z.infer<typeof releaseNotesSchema>
export type ReleasePicture = z.infer<typeof pictureSchema>

/** Null for anything but the complete notes of this version. */
export function validateReleaseNotes(record: unknown, version: string): ReleaseNotes | null {
  const { data } = releaseNotesSchema.safeParse(record)
  return data?.version === version ? data : null
}

/** Null when the version has none. */
export async function fetchReleaseNotes(
  backend: BackendEndpoint,
  version: string,
  signal: AbortSignal,
): Promise<ReleaseNotes | null> {
  if (!VERSION.test(version)) return null
  const query = new URLSearchParams({
    select: 'version,channel,status,title,summary,body,highlights,screenshots,published_at',
    version: `eq.${version}`,
    channel: 'eq.stable',
    status: 'eq.published',
    limit: '1',
  })
  const response = await fetch(`${backend.url}/rest/v1/desktop_releases?${query}`, {
    headers: { apikey: backend.publishableKey },
    ...anonymously,
    signal: AbortSignal.any([signal, AbortSignal.timeout(REQUEST_TIMEOUT_MS)]),
  })
  if (!response.ok) throw new Error('Release notes are unavailable.')
  const [row, ...more] = readRows(await response.text())
  if (more.length > 0) throw new Error(INVALID_ANSWER)
  if (row === undefined) return null
  const notes = validateReleaseNotes(row, version)
  if (!notes) throw new Error('Invalid published release notes.')
  return notes
}

const INVALID_ANSWER = 'Invalid release notes response.'

function readRows(text: string): unknown[] {
  if (text.length <= LONGEST_ANSWER) {
    try {
      const rows: unknown = JSON.parse(text)
      if (Array.isArray(rows)) return rows
    } catch {
      // Answered below.
    }
  }
  throw new Error(INVALID_ANSWER)
}

/** Nobody learns from such a request who reads. */
const anonymously = { credentials: 'omit', redirect: 'error', cache: 'no-store' } as const

const PICTURE_TIMEOUT_MS = 15_000
const LARGEST_PICTURE = 5 * 1024 * 1024
const PICTURE_TYPES = ['image/png', 'image/jpeg', 'image/webp']

export async function fetchReleasePicture(backend: BackendEndpoint, path: string, signal: AbortSignal): Promise<Blob> {
  const response = await fetch(`${backend.url}/storage/v1/object/public/changelog-assets/${path}`, {
    ...anonymously,
    signal: AbortSignal.any([signal, AbortSignal.timeout(PICTURE_TIMEOUT_MS)]),
  })
  const picture = await response.blob()
  if (!response.ok || picture.size > LARGEST_PICTURE || !PICTURE_TYPES.includes(picture.type))
    throw new Error('This is no picture of the release notes.')
  return picture
}
