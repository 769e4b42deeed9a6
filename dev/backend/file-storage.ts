/**
 * Stores files. Imitates the API of the hosted service under "/storage/v1". Each file has a row in `storage.objects`,
 * which PostgreSQL's access policies protect. The content is in a file on the disk, named after the row's id. This file
 * is written before its row is committed, and deleted only after its row is gone. So no row is ever without its
 * content.
 */

import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { type Database, type RunSql, requireRow } from './database.ts'
import {
  type BackendRequest,
  type BackendResponse,
  HttpError,
  parseJsonObject,
  type TransactionAsCaller,
} from './request.ts'

interface Dependencies {
  directory: string
  database: Database
  transactionAsCaller: TransactionAsCaller
}

/** Returns an error as the hosted service sends it: always with status 400, and with the real status in the body. */
export const storageError = (statusInBody: number, error: string, message: string) =>
  new HttpError(400, { statusCode: String(statusInBody), error, message })

interface NewFile {
  bucketId: string
  name: string
  type: string
  bytes: Buffer
  owner?: string | null | undefined
}

export interface FileStorage {
  handleRequest(request: BackendRequest): Promise<BackendResponse>
  /** Stores a file, and returns the id of its row. */
  storeFile(runSql: RunSql, file: NewFile): Promise<string>
  /** Deletes files from the disk. Call this after their rows have been deleted. */
  deleteFiles(ids: string[]): Promise<void>
}

export function createFileStorage({ directory, database, transactionAsCaller }: Dependencies): FileStorage {
  const getFilePath = (id: string) => join(directory, id)

  async function handleRequest(request: BackendRequest): Promise<BackendResponse> {
    const { isPublic, bucket, name } = parseObjectPath(request)
    // A HEAD request asks whether a file exists. It is handled like GET, because Node.js leaves out the body.
    const method = request.method === 'HEAD' ? 'GET' : request.method
    if (method === 'GET' && name && isPublic) return downloadPublic(bucket, name)
    if (method === 'GET' && name) return download(request, bucket, name)
    if (method === 'POST' && name && !isPublic) return upload(request, bucket, name)
    if (method === 'DELETE' && !name && !isPublic) return deleteObjects(request, bucket)
    throw unknownRequestError(request)
  }

  const FIND_OBJECT = 'select id, metadata from storage.objects where bucket_id = $1 and name = $2'

  async function download(request: BackendRequest, bucket: string, name: string) {
    return respondWithFile(
      await transactionAsCaller(request, (runSql) => runSql<ObjectRow>(FIND_OBJECT, [bucket, name])),
    )
  }

  async function downloadPublic(bucket: string, name: string) {
    const inPublicBucket = `${FIND_OBJECT} and bucket_id in (select id from storage.buckets where public)`
    return respondWithFile(await database.transaction((runSql) => runSql<ObjectRow>(inPublicBucket, [bucket, name])))
  }

  async function respondWithFile([object]: ObjectRow[]): Promise<BackendResponse> {
    if (!object) throw storageError(404, 'not_found', 'Object not found')
    return { file: { bytes: await readFile(getFilePath(object.id)), type: object.metadata.mimetype } }
  }

  async function upload(request: BackendRequest, bucketId: string, name: string): Promise<BackendResponse> {
    const type = request.headers['content-type'] ?? ''
    if (type.startsWith('multipart/')) {
      throw storageError(415, 'invalid_mime_type', 'The local backend takes files as plain bytes, not as a form')
    }
    if (request.headers['x-upsert'] === 'true') {
      throw storageError(400, 'invalid_request', 'The local backend does not overwrite files')
    }
    try {
      return await transactionAsCaller(request, async (runSql) => {
        const [bucket] = await runSql<BucketRow>('select * from storage.buckets where id = $1', [bucketId])
        if (!bucket) throw storageError(404, 'Bucket not found', 'Bucket not found')
        if (bucket.file_size_limit !== null && request.body.length > bucket.file_size_limit) {
          throw storageError(413, 'Payload too large', 'The object exceeded the maximum allowed size')
        }
        if (bucket.allowed_mime_types && !bucket.allowed_mime_types.includes(type)) {
          throw storageError(415, 'invalid_mime_type', `mime type ${type} is not supported`)
        }
        const id = await storeFile(runSql, { bucketId, name, type, bytes: request.body, owner: request.claims.sub })
        return { json: { Id: id, Key: `${bucketId}/${name}` } }
      })
    } catch (error) {
      const code = (error as { code?: string }).code
      if (code === '23505') throw storageError(409, 'Duplicate', 'The resource already exists')
      if (code === '42501') throw storageError(403, 'Unauthorized', (error as Error).message)
      throw error
    }
  }

  async function storeFile(runSql: RunSql, { bucketId, name, type, bytes, owner = null }: NewFile): Promise<string> {
    const inserted = await runSql<{ id: string }>(
      'insert into storage.objects (bucket_id, name, owner_id, metadata) values ($1, $2, $3, $4) returning id',
      [bucketId, name, owner, { size: bytes.length, mimetype: type }],
    )
    const { id } = requireRow(inserted)
    await mkdir(directory, { recursive: true, mode: 0o700 })
    await writeFile(getFilePath(id), bytes, { mode: 0o600, flush: true })
    return id
  }

  async function deleteObjects(request: BackendRequest, bucket: string): Promise<BackendResponse> {
    const { prefixes } = parseJsonObject(request)
    const removed = await transactionAsCaller(request, (runSql) =>
      runSql<{ id: string; name: string; bucket_id: string }>(
        `delete from storage.objects where bucket_id = $1 and name in (select json_array_elements_text($2::json))
         returning id, name, bucket_id`,
        [bucket, prefixes],
      ),
    )
    await deleteFiles(removed.map((object) => object.id))
    return { json: removed }
  }

  async function deleteFiles(ids: string[]) {
    await Promise.all(ids.map((id) => rm(getFilePath(id), { force: true })))
  }

  return { handleRequest, storeFile, deleteFiles }
}

/** Parses a path such as "object/BUCKET/FOLDER/FILE" or "object/public/BUCKET/FILE". Throws if it has another form. */
function parseObjectPath(request: BackendRequest): { isPublic: boolean; bucket: string; name: string } {
  const [kind, ...path] = request.path
  if (kind !== 'object' || path.length === 0) throw unknownRequestError(request)
  const isPublic = path[0] === 'public'
  const [bucket = '', ...nameParts] = isPublic ? path.slice(1) : path
  return { isPublic, bucket, name: nameParts.join('/') }
}

const unknownRequestError = ({ method, path }: BackendRequest) =>
  storageError(404, 'not_found', `The local backend does not know this form of request: ${method} ${path.join('/')}`)

interface ObjectRow {
  id: string
  metadata: { mimetype: string }
}

interface BucketRow {
  file_size_limit: number | null
  allowed_mime_types: string[] | null
}
