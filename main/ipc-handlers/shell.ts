/*
 * Connects the windows' requests about links, window state, quitting, export and spelling to the
 * functions that do the work. Requests that touch journal content or the dictionary are answered
 * from their handler only while the journal is unlocked; window controls, external links and deep
 * links also work while it is locked. State changes go back to the requesting window as a
 * `window:state` notice.
 */
import { TINFOIL_PROXY_URL } from '#config/environment.ts'
import { getUrlScheme, isTrustedExternalUrl } from '#config/external-links.ts'
import { getTinfoilVerificationDocument } from '#services/ai/transport.ts'
import { createLogger } from '#services/logging/logger.ts'
import { openExternal } from '#shell/external.ts'
import { exportJournalMarkdownArchive } from '../export/markdown-export.ts'
import { notifyWindow } from '../ipc/notices.ts'
import {
  handleEvenWhenLocked,
  handleWhenUnlocked,
  handleWithWindowEvenWhenLocked,
  handleWithWindowWhenUnlocked,
  requireActiveUserId,
} from '../ipc/requests.ts'
import { consumePendingDeepLink } from '../lifecycle/deep-links.ts'
import { requestShutdown } from '../shutdown/coordinator.ts'
import { addWordToDictionary, replaceMisspelling } from '../window/spelling.ts'
import { showReflectionContextMenu } from './reflection-menu.ts'

const log = createLogger('ShellIPC')

export function registerShellHandlers(): void {
  // This takes the channel `shell:openExternal`. Calling `registerExternalLinkHandler` as well
  // would throw, because a channel can have only one handler.
  registerExternalLinkHandler()
  handleEvenWhenLocked('shell:getAiVerificationDocument', () => getTinfoilVerificationDocument(TINFOIL_PROXY_URL))
  // Fetching the link also clears it, so a second request gets null until another link arrives.
  handleEvenWhenLocked('shell:getPendingDeepLink', consumePendingDeepLink)

  handleWithWindowWhenUnlocked(
    'shell:exportJournalMarkdownArchive',
    { errorWhenLocked: 'Not authenticated' },
    (window) => exportJournalMarkdownArchive(requireActiveUserId(), window),
  )

  handleWithWindowEvenWhenLocked('window:get-state', (window) => window.state)
  handleWithWindowEvenWhenLocked('window:minimize', async (window) => {
    await window.setState('minimized')
    // Read the state only after `setState` has finished, so that the notice carries the new state.
    notifyWindow(window, 'window:state', window.state)
  })
  handleWithWindowEvenWhenLocked('window:toggle-maximize', async (window) => {
    // The target depends on the state before the change: a maximized window becomes normal, and
    // any other becomes maximized.
    await window.setState(window.state.isMaximized ? 'normal' : 'maximized')
    notifyWindow(window, 'window:state', window.state)
  })
  handleWithWindowEvenWhenLocked('app:request-quit', (window) => requestShutdown('quit', { sourceWindow: window }))

  handleWithWindowWhenUnlocked(
    'reflection:show-context-menu',
    { resultWhenLocked: undefined },
    showReflectionContextMenu,
  )

  handleWithWindowEvenWhenLocked('spellcheck:replace', replaceMisspelling)
  handleWhenUnlocked('spellcheck:add-to-dictionary', { resultWhenLocked: undefined }, addWordToDictionary)
}

/** Registered separately, because the design preview of the onboarding screens needs only this handler. */
export function registerExternalLinkHandler(): void {
  handleEvenWhenLocked('shell:openExternal', async (url) => {
    if (!isTrustedExternalUrl(url)) {
      // Log only the scheme, so that the rest of the URL stays out of the log.
      log.warn('Blocked untrusted openExternal URL', { scheme: getUrlScheme(url) })
      throw new Error('Untrusted URL blocked')
    }
    await openExternal(url)
  })
}
