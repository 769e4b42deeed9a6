/**
 * Passes links such as "orvale://…" on to the page. When the user has signed in with their own browser, the browser
 * opens such a link, which contains the result.
 */

import { notifyWindow } from '../ipc/notices.ts'
import { getMainWindow } from '../window/main-window.ts'

let pendingDeepLinkUrl: string | null = null

export function extractDeepLinkArg(args: string[]): string | undefined {
  return args.find((argument) => argument.startsWith('orvale://'))
}

/**
 * Stores a link until the page fetches it, and notifies the page. A page fetches the link when it starts and after each
 * notice. The notice is also sent to a page that is still loading, because that page may have asked before the link was
 * there. A new link replaces the one before.
 */
export function dispatchDeepLink(url: string): void {
  pendingDeepLinkUrl = url
  const window = getMainWindow()
  if (!window) return
  notifyWindow(window, 'deep-link', url)
  window.focus().catch(() => {}) // fails if the window is just closing
}

export function consumePendingDeepLink(): string | null {
  const url = pendingDeepLinkUrl
  pendingDeepLinkUrl = null
  return url
}
