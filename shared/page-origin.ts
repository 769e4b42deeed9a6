/** Where the window's page is served. Written into links and stored by the browser with what the page keeps; it may never change. */
export const PAGE_ORIGIN = 'https://app.orvale.invalid'
