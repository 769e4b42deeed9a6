import { TINFOIL_PROXY_URL } from '#config/environment.ts'
import { getUrlScheme, isTrustedExternalUrl } from '#config/external-links.ts'
import { getTinfoilVerificationDocument } from '#services/ai/transport.ts'
import { createLogger } from '#services/logging/logger.ts'
import { openExternal } from '#shell/external.ts'
import { exportJournalMarkdownArchive } from '../export/markdown-export.ts'
import { notifyWindow } from '../ipc/notices.ts'
import { handle, handleAlways, handleAlwaysWithWindow, handleWithWindow, requireActiveUserId } from '../ipc/requests.ts'
import { consumePendingDeepLink } from '../lifecycle/deep-links.ts'
import { requestShutdown } from '../shutdown/coordinator.ts'
import { addWordToDictionary, replaceMisspelling } from '../window/spelling.ts'
import { showReflectionContextMenu } from './reflection-menu.ts'

const log = createLogger('ShellIPC')

export function registerShellHandlers(): void {
  registerExternalLinkHandler()
  handleAlways('shell:getAiVerificationDocument', () => getTinfoilVerificationDocument(TINFOIL_PROXY_URL))
  handleAlways('shell:getPendingDeepLink', consumePendingDeepLink)

  handleWithWindow('shell:exportJournalMarkdownArchive', { errorWhenLocked: 'Not authenticated' }, (window) =>
    exportJournalMarkdownArchive(requireActiveUserId(), window),
  )

  handleAlwaysWithWindow('window:get-state', (window) => window.state)
  handleAlwaysWithWindow('window:minimize', async (window) => {
    await window.setState('minimized')
    notifyWindow(window, 'window:state', window.state)
  })
  handleAlwaysWithWindow('window:toggle-maximize', async (window) => {
    await window.setState(window.state.isMaximized ? 'normal' : 'maximized')
    notifyWindow(window, 'window:state', window.state)
  })
  handleAlwaysWithWindow('app:request-quit', (window) => requestShutdown('quit', { sourceWindow: window }))

  handleWithWindow('reflection:show-context-menu', { resultWhenLocked: undefined }, showReflectionContextMenu)

  handleAlwaysWithWindow('spellcheck:replace', replaceMisspelling)
  handle('spellcheck:add-to-dictionary', { resultWhenLocked: undefined }, addWordToDictionary)
}

/** Registered separately, because the design preview of the onboarding screens needs only this handler. */
export function registerExternalLinkHandler(): void {
  handleAlways('shell:openExternal', async (url) => {
    if (!isTrustedExternalUrl(url)) {
      log.warn('Blocked untrusted openExternal URL', { scheme: getUrlScheme(url) })
      throw new Error('Untrusted URL blocked')
    }
    await openExternal(url)
  })
}
