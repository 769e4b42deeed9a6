/** Said wherever something needs a service that doesn't answer. */
export const NO_CONNECTION_MESSAGE = "We couldn't reach Orvale just now. Check your internet connection and try again."

/** A firewall or a proxy answers with a web page in the place of the backend, which never does. */
export function rejectHtmlResponse(answer: Response): Response {
  const isWebPage = answer.headers.get('content-type')?.startsWith('text/html')
  if (isWebPage) throw new Error('The network answered with a page of its own')
  return answer
}
