import { shouldRetryWithFewerRows } from '#services/backend/client.ts'

/**
 * Yields the pages of a table. While the caller works on one page, the next one is already being loaded. `readPage`
 * gets the last row of the previous page, or null for the first page.
 */
export async function* prefetchPages<Row>(pageSize: number, readPage: (previousRow: Row | null) => Promise<Row[]>) {
  let nextPage: Promise<Row[]> | null = readPage(null)
  while (nextPage !== null) {
    const page: Row[] = await nextPage
    const lastRow = page.at(-1)
    nextPage = lastRow && page.length === pageSize ? readPage(lastRow) : null
    nextPage?.catch(() => {}) // avoids an unhandled rejection; the `await` above still throws the error
    if (page.length > 0) yield page
  }
}

type BackendResponse = PromiseLike<{ data: unknown; error: unknown }>

/**
 * Reads the page that follows `previousRow`. If the response takes too long or is too large, it requests the rows again
 * in smaller portions.
 */
export async function readPage<Row>(
  pageSize: number,
  previousRow: Row | null,
  requestRows: (previousRow: Row | null, limit: number) => BackendResponse,
): Promise<Row[]> {
  const page: Row[] = []
  let portionSize = pageSize
  while (page.length < pageSize) {
    const limit = Math.min(portionSize, pageSize - page.length)
    const { data, error } = await requestRows(page.at(-1) ?? previousRow, limit)
    if (error && portionSize > 1 && shouldRetryWithFewerRows(error)) {
      portionSize = Math.ceil(portionSize / 4)
      continue
    }
    if (error) throw error
    const rows = data as Row[]
    page.push(...rows)
    const isEndOfTable = rows.length < limit
    if (isEndOfTable) break
  }
  return page
}
