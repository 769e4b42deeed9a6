import { isTooMuchAtOnce } from '#services/backend/client.ts'

/** The next page is on its way while whoever asked works on the last one. `read` gets the row after which it begins. */
export async function* pagesAhead<Row>(pageSize: number, read: (last: Row | null) => Promise<Row[]>) {
  let coming: Promise<Row[]> | null = read(null)
  while (coming !== null) {
    const page: Row[] = await coming
    const last = page.at(-1)
    coming = last && page.length === pageSize ? read(last) : null
    coming?.catch(() => {}) // thrown again once somebody waits for it
    if (page.length > 0) yield page
  }
}

type Answer = PromiseLike<{ data: unknown; error: unknown }>

/** Rows that don't arrive in time, or are too long to come together, are asked for again in smaller portions. */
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
