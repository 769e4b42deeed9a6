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
