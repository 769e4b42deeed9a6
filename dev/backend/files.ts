/*
 * Answers downloads, uploads and deletions of stored objects, and lets other parts of the backend
 * store files or remove bytes directly. A request is first split into bucket and name, then its
 * row is looked up, inserted or deleted in a transaction, and the bytes on the disk follow from
 * the row's id. Most of these transactions run as the caller, so the policies decide; a public
 * download instead depends on its bucket being marked as public.
 */
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { type Database, onlyRow, type Run } from './database.ts'
import { type Answer, type AsCaller, jsonBody, Refusal, type Request } from './exchange.ts'

/**
 * The file store, as the hosted service answers it under "/storage/v1". The policies work on rows; each row's bytes lie in a
 * file named after its id, which is written before the row is committed and removed after.
 */

interface Surroundings {
  directory: string
  database: Database
  asCaller: AsCaller
}

/**
 * The HTTP status is 400 whatever the error. A missing object, for example, has "404" only as
 * `statusCode` in the body.
 */
export const fileRefusal = (statusCode: number, error: string, message: string) =>
  new Refusal(400, { statusCode: String(statusCode), error, message })

interface NewFile {
  bucketId: string
  name: string
  type: string
  bytes: Buffer
  owner?: string | null | undefined
}

/**
 * `store` works inside a transaction that its caller has opened, so the row lasts only if that
 * transaction commits. `removeBytes` does not touch rows, so they must be deleted first.
 */
export interface Files {
  answer(request: Request): Promise<Answer>
  /** Answers the new row's id. */
  store(run: Run, file: NewFile): Promise<string>
  /** Removes the bytes of rows that are gone. */
  removeBytes(ids: string[]): Promise<void>
}

export function createFiles({ directory, database, asCaller }: Surroundings): Files {
  // Only the id enters the path, so slashes in an object's name create no folders on the disk.
  const pathOf = (id: string) => join(directory, id)

  async function answer(request: Request): Promise<Answer> {
    const [kind, ...path] = request.path
    if (kind === 'object' && path.length > 0) {
      const isPublic = path[0] === 'public'
      // "object/public/photos/2024/a.png" gives the bucket "photos" and the name "2024/a.png".
      // Without "public", the bucket is the first part after "object".
      const [bucket = '', ...folders] = isPublic ? path.slice(1) : path
      const name = folders.join('/')
      // A question whether a file is there gets the same answer, of which only the head is sent.
      if ((request.method === 'GET' || request.method === 'HEAD') && name)
        return isPublic ? downloadPublic(bucket, name) : download(request, bucket, name)
      if (request.method === 'POST' && name && !isPublic) return upload(request, bucket, name)
      // The names to delete are in the body, so a DELETE with a name in its path falls through to
      // the refusal below.
      if (request.method === 'DELETE' && !name && !isPublic) return remove(request, bucket)
    }
    const form = `${request.method} ${request.path.join('/')}`
    throw fileRefusal(404, 'not_found', `The local backend does not know this form of request: ${form}`)
  }

  const FIND = 'select id, metadata from storage.objects where bucket_id = $1 and name = $2'

  // A row that the policies hide is simply not returned, so the caller gets the same "not found"
  // as for a missing object.
  async function download(request: Request, bucket: string, name: string) {
    return readObject(await asCaller(request, (run) => run<ObjectRow>(FIND, [bucket, name])))
  }

  async function downloadPublic(bucket: string, name: string) {
    const inPublicBucket = `${FIND} and bucket_id in (select id from storage.buckets where public)`
    return readObject(await database.transaction((run) => run<ObjectRow>(inPublicBucket, [bucket, name])))
  }

  async function readObject([object]: ObjectRow[]): Promise<Answer> {
    if (!object) throw fileRefusal(404, 'not_found', 'Object not found')
    return { file: { bytes: await readFile(pathOf(object.id)), type: object.metadata.mimetype } }
  }

  async function upload(request: Request, bucketId: string, name: string): Promise<Answer> {
    const type = request.headers['content-type'] ?? ''
    if (type.startsWith('multipart/')) {
      throw fileRefusal(415, 'invalid_mime_type', 'The local backend takes files as plain bytes, not as a form')
    }
    if (request.headers['x-upsert'] === 'true') {
      throw fileRefusal(400, 'invalid_request', 'The local backend does not overwrite files')
    }
    try {
      // A refusal thrown in here also ends the transaction. The bucket is read as the caller too.
      return await asCaller(request, async (run) => {
        const [bucket] = await run<BucketRow>('select * from storage.buckets where id = $1', [bucketId])
        if (!bucket) throw fileRefusal(404, 'Bucket not found', 'Bucket not found')
        // Null means no limit. With a limit of 1000, a body of 1000 bytes passes and one of 1001
        // is refused.
        if (bucket.file_size_limit !== null && request.body.length > bucket.file_size_limit) {
          throw fileRefusal(413, 'Payload too large', 'The object exceeded the maximum allowed size')
        }
        if (bucket.allowed_mime_types && !bucket.allowed_mime_types.includes(type)) {
          throw fileRefusal(415, 'invalid_mime_type', `mime type ${type} is not supported`)
        }
        const id = await store(run, { bucketId, name, type, bytes: request.body, owner: request.claims.sub })
        return { json: { Id: id, Key: `${bucketId}/${name}` } }
      })
    } catch (error) {
      // PostgreSQL reports a broken unique constraint as 23505 and a missing permission, including
      // a policy's refusal, as 42501. Refusals from the checks above carry no such code and pass
      // through unchanged.
      const code = (error as { code?: string }).code
      if (code === '23505') throw fileRefusal(409, 'Duplicate', 'The resource already exists')
      if (code === '42501') throw fileRefusal(403, 'Unauthorized', (error as Error).message)
      throw error
    }
  }

  async function store(run: Run, { bucketId, name, type, bytes, owner = null }: NewFile): Promise<string> {
    const inserted = await run<{ id: string }>(
      'insert into storage.objects (bucket_id, name, owner_id, metadata) values ($1, $2, $3, $4) returning id',
      [bucketId, name, owner, { size: bytes.length, mimetype: type }],
    )
    // The insert comes first because the database supplies the id that names the file. If writing
    // then fails, the error reaches the transaction and the row is not kept.
    const { id } = onlyRow(inserted)
    await mkdir(directory, { recursive: true, mode: 0o700 })
    // `flush` makes Node.js push the bytes to the disk before this returns, and so before the
    // caller can commit the row.
    await writeFile(pathOf(id), bytes, { mode: 0o600, flush: true })
    return id
  }

  async function remove(request: Request, bucket: string): Promise<Answer> {
    // Despite the field's name, these are compared as complete object names.
    const { prefixes } = jsonBody(request)
    const removed = await asCaller(request, (run) =>
      run<{ id: string; name: string; bucket_id: string }>(
        `delete from storage.objects where bucket_id = $1 and name in (select json_array_elements_text($2::json))
         returning id, name, bucket_id`,
        [bucket, prefixes],
      ),
    )
    // Only rows that were really deleted come back, so a name that is unknown or not permitted
    // loses no bytes and is absent from the answer.
    await removeBytes(removed.map((object) => object.id))
    return { json: removed }
  }

  async function removeBytes(ids: string[]) {
    // `force` lets the removal succeed even if a file is already gone.
    await Promise.all(ids.map((id) => rm(pathOf(id), { force: true })))
  }

  return { answer, store, removeBytes }
}

interface ObjectRow {
  id: string
  metadata: { mimetype: string }
}

interface BucketRow {
  file_size_limit: number | null
  allowed_mime_types: string[] | null
}
