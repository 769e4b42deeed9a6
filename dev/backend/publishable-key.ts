/**
 * The key that clients of the local backend send in the `apikey` header. It isn't secret, and gives no access to data.
 */
export const LOCAL_PUBLISHABLE_KEY = 'orvale-local-publishable-key'
