/**
 * A moment's text names its threads by links to a host that can never exist, with one "id" for each thread. They are
 * stored in every journal, so the origin may not change.
 */
export const MOMENT_THREAD_LINK_ORIGIN = 'https://thread.orvale.invalid'
