import { TINFOIL_PROXY_URL } from '#config/environment.ts'
import { getTinfoilVerificationDocument } from '#services/ai/verification.ts'
import { createLogger } from '#services/logging/logger.ts'
import { openExternal } from '#shell/external.ts'
import { exportJournalMarkdownArchive } from '../export/markdown-export.ts'
import { notifyWindow } from '../ipc/notices.ts'
import { handle, handleWithWindow, requireActiveUser } from '../ipc/requests.ts'
import { consumePendingDeepLink } from '../lifecycle/deep-links.ts'
import { isTrustedExternalUrl, schemeOf } from '../security/external-links.ts'
import { requestShutdown } from '../shutdown/coordinator.ts'
import { addWordToDictionary, replaceMisspelling } from '../window/spelling.ts'
import { showReflectionContextMenu } from './reflection-menu.ts'

const log = createLogger('ShellIPC')

export function registerShellHandlers(): void {
  registerExternalLinkHandler()
  handle('shell:getAiVerificationDocument', () => getTinfoilVerificationDocument(TINFOIL_PROXY_URL))
  handle('shell:getPendingDeepLink', consumePendingDeepLink)

  handleWithWindow('shell:exportJournalMarkdownArchive', (window) =>
    exportJournalMarkdownArchive(requireActiveUser('Not authenticated'), window),
  )

  handleWithWindow('window:get-state', (window) => window.state)
  handleWithWindow('window:minimize', async (window) => {
    await window.setState('minimized')
    notifyWindow(window, 'window:state', window.state)
  })
  handleWithWindow('window:toggle-maximize', async (window) => {
    await window.setState(window.state.isMaximized ? 'normal' : 'maximized')
    notifyWindow(window, 'window:state', window.state)
  })
  handleWithWindow('app:request-quit', (window) => requestShutdown('quit', { sourceWindow: window }))

  handleWithWindow('reflection:show-context-menu', showReflectionContextMenu)

  handleWithWindow('spellcheck:replace', replaceMisspelling)
  handle('spellcheck:add-to-dictionary', addWordToDictionary)
}

/** By itself it serves the preview of the first steps. */
export function registerExternalLinkHandler(): void {
  handle('shell:openExternal', async (url) => {
    if (!isTrustedExternalUrl(url)) {
      log.warn('Blocked untrusted openExternal URL', { scheme: schemeOf(url) })
      throw new Error('Untrusted URL blocked')
    }
    await openExternal(url)
  })
}
