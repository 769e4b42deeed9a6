/**
 * Downloads the notes that the team publishes for each version. They come from the internet, so all of their fields are
 * validated.
 */

import { z } from 'zod'
import type { backendConfig } from '../../account/session/backend-client.ts'

type BackendEndpoint = typeof backendConfig.supabase

const VERSION = /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)$/
const IMAGE_PATH = /^\d+\.\d+\.\d+\/[a-z0-9][a-z0-9-]*-[a-f0-9]{64}\.(png|jpg|webp)$/
const REQUEST_TIMEOUT_MS = 8000
const MAX_RESPONSE_LENGTH = 100_000

const nonBlankText = (maxLength: number) =>
  z
    .string()
    .max(maxLength)
    .refine((text) => text.trim() !== '')

const imageSchema = z.object({
  path: z.string().regex(IMAGE_PATH),
  alt: nonBlankText(500),
  caption: nonBlankText(500),
})

const releaseNotesSchema = z
  .object({
    version: z.string().regex(VERSION),
    channel: z.literal('stable'),
    status: z.literal('published'),
    title: nonBlankText(120),
    summary: nonBlankText(500),
    body: nonBlankText(50_000),
    published_at: nonBlankText(100).refine((time) => !Number.isNaN(Date.parse(time))),
    highlights: z.array(nonBlankText(200)).min(1).max(5),
    screenshots: z.array(imageSchema).max(10),
  })
  .refine(({ version, screenshots }) => screenshots.every(({ path }) => path.startsWith(`${version}/`)))
  .refine(({ screenshots }) => !hasDuplicatePaths(screenshots))

export type ReleaseNotes = z.infer<typeof releaseNotesSchema>
export type ReleaseImage = z.infer<typeof imageSchema>

function hasDuplicatePaths(images: { path: string }[]): boolean {
  const paths = new Set(images.map(({ path }) => path))
  return paths.size < images.length
}

export function validateReleaseNotes(record: unknown, version: string): ReleaseNotes | null {
  const { data } = releaseNotesSchema.safeParse(record)
  return data?.version === version ? data : null
}

/** Returns null if no notes are published for this version. */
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
    ...anonymousRequest,
    signal: AbortSignal.any([signal, AbortSignal.timeout(REQUEST_TIMEOUT_MS)]),
  })
  if (!response.ok) throw new Error('Release notes are unavailable.')
  const [row, ...otherRows] = parseRows(await response.text())
  if (otherRows.length > 0) throw new Error(INVALID_RESPONSE)
  if (row === undefined) return null
  const notes = validateReleaseNotes(row, version)
  if (!notes) throw new Error('Invalid published release notes.')
  return notes
}

const INVALID_RESPONSE = 'Invalid release notes response.'

function parseRows(responseText: string): unknown[] {
  const rows = responseText.length <= MAX_RESPONSE_LENGTH ? parseJson(responseText) : undefined
  if (!Array.isArray(rows)) throw new Error(INVALID_RESPONSE)
  return rows
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Options for requests that don't reveal who the user is: without cookies, redirects and the browser's cache. */
const anonymousRequest = { credentials: 'omit', redirect: 'error', cache: 'no-store' } as const

const IMAGE_TIMEOUT_MS = 15_000
const MAX_IMAGE_BYTES = 5 * 1024 * 1024
const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/webp']

export async function fetchReleaseImage(backend: BackendEndpoint, path: string, signal: AbortSignal): Promise<Blob> {
  const response = await fetch(`${backend.url}/storage/v1/object/public/changelog-assets/${path}`, {
    ...anonymousRequest,
    signal: AbortSignal.any([signal, AbortSignal.timeout(IMAGE_TIMEOUT_MS)]),
  })
  const image = await response.blob()
  const isValidImage = response.ok && image.size <= MAX_IMAGE_BYTES && IMAGE_TYPES.includes(image.type)
  if (!isValidImage) throw new Error('This is not an image of the release notes.')
  return image
}
