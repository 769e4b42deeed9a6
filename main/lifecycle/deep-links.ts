/** Links of the scheme "orvale", with which a sign-in in the system's browser comes back. The window reads them. */
import { notifyWindow } from '../ipc/notices.ts'
import { getMainWindow } from '../window/main-window.ts'

let pendingDeepLinkUrl: string | null = null

export function extractDeepLinkArg(args: string[]): string | undefined {
  return args.find((argument) => argument.startsWith('orvale://'))
}

/** Keeps the link until the window fetches it, since its page may still be loading. Only the newest one counts. */
export async function dispatchDeepLink(url: string): Promise<void> {
  pendingDeepLinkUrl = url
  const window = getMainWindow()
  if (!window || window.isDestroyed) return
  await window.focus()
  if (!window.isDestroyed && !window.isLoading) notifyWindow(window, 'deep-link', url)
}

/** Answers the link once. */
export function consumePendingDeepLink(): string | null {
  const url = pendingDeepLinkUrl
  pendingDeepLinkUrl = null
  return url
}
