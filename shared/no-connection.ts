/** The message that users see when a request fails because a service can't be reached. */
export const NO_CONNECTION_MESSAGE = "We couldn't reach Orvale just now. Check your internet connection and try again."

/**
 * Throws if the response is a web page. The backend never sends one, so it comes from a firewall, a proxy or a Wi-Fi
 * login.
 */
export function rejectHtmlResponse(response: Response): Response {
  const isWebPage = response.headers.get('content-type')?.startsWith('text/html')
  if (isWebPage) throw new Error('The network answered with a page of its own')
  return response
}
