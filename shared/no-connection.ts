/** Said wherever something needs a service that doesn't answer. */
export const NO_CONNECTION = "We couldn't reach Orvale just now. Check your internet connection and try again."
