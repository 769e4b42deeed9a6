import { createHash } from 'node:crypto'
import type { Database } from './database.ts'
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
  images: { name: string; extension: keyof typeof IMAGE_TYPES; base64: string; alt: string; caption: string }[]
}

const IMAGE_TYPES = { png: 'image/png', jpg: 'image/jpeg', webp: 'image/webp' }

/**
 * Handles "PUT /dev/releases": stores the release notes of a version and replaces earlier ones. It is a PUT request,
 * because browsers let any website send a POST request to this machine.
 */
export async function publishRelease(
  request: BackendRequest,
  { database, files }: { database: Database; files: FileStorage },
): Promise<BackendResponse> {
  const { version, title, summary, body, highlights, images } = parseJsonObject(request) as unknown as NewRelease
  await database.transaction(async (runSql) => {
    const screenshots: { path: string; alt: string; caption: string }[] = []
    for (const { name, extension, base64, alt, caption } of images) {
      const bytes = Buffer.from(base64, 'base64')
      const path = `${version}/${name}-${createHash('sha256').update(bytes).digest('hex')}.${extension}`
      const file = { bucketId: 'changelog-assets', name: path, type: IMAGE_TYPES[extension], bytes }
      const stored = await runSql('select 1 from storage.objects where bucket_id = $1 and name = $2', [
        file.bucketId,
        path,
      ])
      if (stored.length === 0) await files.storeFile(runSql, file)
      screenshots.push({ path, alt, caption })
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
