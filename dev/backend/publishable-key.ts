/** The key that clients of the local backend send as `apikey`. It names the backend; it opens nothing by itself. */
export const LOCAL_PUBLISHABLE_KEY = 'orvale-local-publishable-key'
