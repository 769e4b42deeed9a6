import { createHash } from 'node:crypto'
import type { Database, RunSql } from './database.ts'
import type { FileStorage } from './file-storage.ts'
import { type BackendRequest, type BackendResponse, parseJsonObject } from './request.ts'

/** The release notes of a version, as `npm run notes` sends them. */
export interface NewRelease {
  version: string
  title: string
  summary: string
  /** Markdown text. */
  body: string
  highlights: string[]
  images: NewImage[]
}

export interface NewImage {
  name: string
  extension: keyof typeof IMAGE_TYPES
  base64: string
  alt: string
  caption: string
}

const IMAGE_TYPES = { png: 'image/png', jpg: 'image/jpeg', webp: 'image/webp' }

/**
 * Handles "PUT /dev/releases". Stores the release notes of a version, and replaces its earlier ones. The method isn't
 * POST, because browsers let any website send POST requests to this machine.
 */
export async function publishRelease(
  request: BackendRequest,
  { database, files }: { database: Database; files: FileStorage },
): Promise<BackendResponse> {
  const { version, title, summary, body, highlights, images } = parseJsonObject(request) as unknown as NewRelease
  await database.transaction(async (runSql) => {
    const screenshots: { path: string; alt: string; caption: string }[] = []
    for (const image of images) {
      const path = await storeImage(runSql, files, version, image)
      screenshots.push({ path, alt: image.alt, caption: image.caption })
    }
    await runSql(
      `insert into desktop_releases (version, status, title, summary, body, highlights, screenshots, published_at)
       values ($1, 'published', $2, $3, $4, $5, $6, now())
       on conflict (version, channel) do update set status = 'published', title = excluded.title,
         summary = excluded.summary, body = excluded.body, highlights = excluded.highlights,
         screenshots = excluded.screenshots, published_at = excluded.published_at`,
      [version, title, summary, body, JSON.stringify(highlights), JSON.stringify(screenshots)],
    )
  })
  return { json: { version } }
}

/** Stores an image of the release notes, unless it is already stored. Returns its path. */
async function storeImage(runSql: RunSql, files: FileStorage, version: string, image: NewImage): Promise<string> {
  const bucketId = 'changelog-assets'
  const bytes = Buffer.from(image.base64, 'base64')
  const hash = createHash('sha256').update(bytes).digest('hex')
  const path = `${version}/${image.name}-${hash}.${image.extension}`
  const storedRows = await runSql('select 1 from storage.objects where bucket_id = $1 and name = $2', [bucketId, path])
  if (storedRows.length === 0) {
    await files.storeFile(runSql, { bucketId, name: path, type: IMAGE_TYPES[image.extension], bytes })
  }
  return path
}
