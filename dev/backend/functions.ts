/*
 * Builds one handler that finds a function by method and path and passes the request on to it.
 * Both functions establish who is signed in inside a transaction before they do anything else.
 * Deleting an account goes on to remove bytes through the file store, while the mailing list only
 * prints a line.
 */
import { signedIn } from './accounts.ts'
import type { Database } from './database.ts'
import { type Answer, jsonBody, Refusal, type Request } from './exchange.ts'
import type { Files } from './files.ts'

/** The hosted project's two edge functions, under "/functions/v1". */

interface Surroundings {
  database: Database
  files: Files
  print: (text: string) => void
}

export function createFunctions({ database, files, print }: Surroundings) {
  const functions = new Map([
    ['DELETE delete-account', deleteAccount],
    ['POST resend-create-contact', addToMailingList],
  ])

  return async function answerFunctions(request: Request): Promise<Answer> {
    const name = `${request.method} ${request.path.join('/')}`
    const call = functions.get(name)
    if (!call) throw new Refusal(404, { error: `The local backend has no function "${name}"` })
    return call(request)
  }

  /** The account's rows go with it, through their references to it. */
  async function deleteAccount(request: Request): Promise<Answer> {
    // The ids must leave the transaction as its result, because no row names these files
    // afterwards.
    const fileIds = await database.transaction(async (run) => {
      const user = await signedIn(run, request)
      const removed = await run<{ id: string }>(
        'delete from storage.objects where (storage.foldername(name))[1] = $1 returning id',
        [user.id],
      )
      await run('delete from auth.users where id = $1', [user.id])
      return removed.map((object) => object.id)
    })
    // Bytes can't be rolled back, so they are removed only after the rows are gone for good.
    await files.removeBytes(fileIds)
    return { json: { success: true } }
  }

  async function addToMailingList(request: Request): Promise<Answer> {
    await database.transaction((run) => signedIn(run, request))
    const { email } = jsonBody(request)
    // Other types and the empty string are refused, so `print` receives a non-empty address,
    // though its form is not checked.
    if (typeof email !== 'string' || email === '') throw new Refusal(400, { error: 'An email address is required' })
    print(`${email} would now be on the list for product news.`)
    return { json: { success: true } }
  }
}
