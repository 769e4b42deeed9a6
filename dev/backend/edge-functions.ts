/** Imitates the two edge functions of the hosted backend, under "/functions/v1". */

import { requireSignedInUser } from './accounts.ts'
import type { Database } from './database.ts'
import type { FileStorage } from './file-storage.ts'
import { type BackendRequest, type BackendResponse, HttpError, parseJsonObject } from './request.ts'

interface Dependencies {
  database: Database
  files: FileStorage
  print: (text: string) => void
}

export function createEdgeFunctionHandler({ database, files, print }: Dependencies) {
  // The keys join method and path, so a GET for "delete-account" finds nothing and is answered
  // with 404.
  const functions = new Map([
    ['DELETE delete-account', deleteAccount],
    ['POST resend-create-contact', addToMailingList],
  ])

  return async function handleFunctionCall(request: BackendRequest): Promise<BackendResponse> {
    const name = `${request.method} ${request.path.join('/')}`
    const edgeFunction = functions.get(name)
    if (!edgeFunction) throw new HttpError(404, { error: `The local backend has no function "${name}"` })
    return edgeFunction(request)
  }

  /** Deletes the user and their files. PostgreSQL then deletes all other rows of the user (`on delete cascade`). */
  async function deleteAccount(request: BackendRequest): Promise<BackendResponse> {
    // The check of the user and both deletions share one transaction, so a failure in any of them
    // leaves all rows in place. The ids are handed out because the rows that held them are gone
    // afterwards.
    const fileIds = await database.transaction(async (runSql) => {
      const user = await requireSignedInUser(runSql, request)
      // Files belong to the user whose id is the first folder of their name, as in
      // "USER_ID/photo.jpg".
      const removed = await runSql<{ id: string }>(
        'delete from storage.objects where (storage.foldername(name))[1] = $1 returning id',
        [user.id],
      )
      await runSql('delete from auth.users where id = $1', [user.id])
      return removed.map((object) => object.id)
    })
    // Runs only once the transaction has succeeded, so a failed deletion leaves the files on the
    // disk untouched.
    await files.deleteFiles(fileIds)
    return { json: { success: true } }
  }

  async function addToMailingList(request: BackendRequest): Promise<BackendResponse> {
    // The user itself is not needed. The call is there to reject callers who aren't signed in
    // before their body is read.
    await database.transaction((runSql) => requireSignedInUser(runSql, request))
    const { email } = parseJsonObject(request)
    if (typeof email !== 'string' || email === '') throw new HttpError(400, { error: 'An email address is required' })
    // No mail service is contacted and nothing is stored.
    print(`${email} would now be on the list for product news.`)
    return { json: { success: true } }
  }
}
