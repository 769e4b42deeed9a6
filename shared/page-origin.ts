/**
 * The origin of the window's page. It can never be changed: links contain it, and the browser stores the page's data
 * under it.
 */
export const PAGE_ORIGIN = 'https://app.orvale.invalid'
