/** Links of the scheme "orvale", with which a sign-in in the system's browser comes back. The window reads them. */

import { notifyWindow } from '../ipc/notices.ts'
import { getMainWindow } from '../window/main-window.ts'

let pendingDeepLinkUrl: string | null = null

export function extractDeepLinkArg(args: string[]): string | undefined {
  return args.find((argument) => argument.startsWith('orvale://'))
}

/**
 * Keeps the link until the window fetches it, which a page does at its start and at each notice. So one that is still
 * loading is told as well: it may have asked already. Only the newest link counts.
 */
export function dispatchDeepLink(url: string): void {
  pendingDeepLinkUrl = url
  const window = getMainWindow()
  if (!window) return
  notifyWindow(window, 'deep-link', url)
  window.focus().catch(() => {}) // it is just closing
}

/** Answers the link once. */
export function consumePendingDeepLink(): string | null {
  const url = pendingDeepLinkUrl
  pendingDeepLinkUrl = null
  return url
}
