import { isTooMuchAtOnce } from '#services/backend/client.ts'

/**
 * Yields the pages of a table. While the caller works on one page, the next is already being loaded. `read` gets the
 * last row of the page before.
 */
export async function* prefetchPages<Row>(pageSize: number, read: (last: Row | null) => Promise<Row[]>) {
  let nextPage: Promise<Row[]> | null = read(null)
  while (nextPage !== null) {
    const page: Row[] = await nextPage
    const last = page.at(-1)
    nextPage = last && page.length === pageSize ? read(last) : null
    nextPage?.catch(() => {}) // avoids an unhandled rejection; the `await` above still throws the error
    if (page.length > 0) yield page
  }
}

type Answer = PromiseLike<{ data: unknown; error: unknown }>

/**
 * Reads one page of rows. If the backend doesn't answer in time, or the answer is too large, it requests the rows again
 * in smaller portions.
 */
export async function readInPortions<Row>(
  pageSize: number,
  start: Row | null,
  request: (last: Row | null, limit: number) => Answer,
): Promise<Row[]> {
  const page: Row[] = []
  for (let size = pageSize; page.length < pageSize; ) {
    const wanted = Math.min(size, pageSize - page.length)
    const { data, error } = await request(page.at(-1) ?? start, wanted)
    if (error && size > 1 && isTooMuchAtOnce(error)) {
      size = Math.ceil(size / 4)
      continue
    }
    if (error) throw error
    const rows = data as Row[]
    page.push(...rows)
    if (rows.length < wanted) break
  }
  return page
}
