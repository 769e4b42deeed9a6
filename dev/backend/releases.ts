import { createHash } from 'node:crypto'
import type { Database } from './database.ts'
import { type Answer, jsonBody, type Request } from './exchange.ts'
import type { Files } from './files.ts'

/** What the team writes for a version, as `npm run notes` sends it. */
export interface NewRelease {
  version: string
  title: string
  summary: string
  /** Markdown. */
  body: string
  highlights: string[]
  pictures: { name: string; extension: keyof typeof pictureTypes; base64: string; alt: string; caption: string }[]
}

const pictureTypes = { png: 'image/png', jpg: 'image/jpeg', webp: 'image/webp' }

/** "PUT /dev/releases": publishes the notes of a version, in place of earlier ones. A web page can't send it, unlike a POST. */
export async function publishRelease(
  request: Request,
  { database, files }: { database: Database; files: Files },
): Promise<Answer> {
  const { version, title, summary, body, highlights, pictures } = jsonBody(request) as unknown as NewRelease
  await database.transaction(async (run) => {
    const screenshots: { path: string; alt: string; caption: string }[] = []
    for (const { name, extension, base64, alt, caption } of pictures) {
      const bytes = Buffer.from(base64, 'base64')
      const path = `${version}/${name}-${createHash('sha256').update(bytes).digest('hex')}.${extension}`
      const file = { bucketId: 'changelog-assets', name: path, type: pictureTypes[extension], bytes }
      const stored = await run('select 1 from storage.objects where bucket_id = $1 and name = $2', [
        file.bucketId,
        path,
      ])
      if (stored.length === 0) await files.store(run, file)
      screenshots.push({ path, alt, caption })
    }
    await run(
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
