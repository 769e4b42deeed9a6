import type { ShellApi } from '#shared/bridge/apis.ts'
import type { TypedIpc } from './typed-ipc.ts'

export function createShellApi({ requestMethod, listenMethod, send }: TypedIpc, platform: string): ShellApi {
  const showReflectionContextMenu = requestMethod('reflection:show-context-menu', 1)

  return {
    platform,
    getAiVerificationDocument: requestMethod('shell:getAiVerificationDocument', 0),
    openExternal: requestMethod('shell:openExternal', 1),
    onDeepLink: listenMethod('deep-link'),
    getPendingDeepLink: requestMethod('shell:getPendingDeepLink', 0),
    onSpellcheckContextMenu: listenMethod('spellcheck:context-menu'),
    replaceMisspelling: requestMethod('spellcheck:replace', 1),
    addWordToDictionary: requestMethod('spellcheck:add-to-dictionary', 1),
    showReflectionContextMenu: (reflectionId) => showReflectionContextMenu({ reflectionId }),
    onReflectionContextMenuAction: listenMethod('reflection:context-menu:action'),
    minimize: requestMethod('window:minimize', 0),
    toggleMaximize: requestMethod('window:toggle-maximize', 0),
    requestQuit: requestMethod('app:request-quit', 0),
    onSavePendingEdits: answerSaveRequests({ listenMethod, send }),
    getWindowState: requestMethod('window:get-state', 0),
    onWindowStateChange: listenMethod('window:state'),
    onOpenSettingsRequested: listenMethod('menu:open-settings'),
    exportJournalMarkdownArchive: requestMethod('shell:exportJournalMarkdownArchive', 0),
  }
}

/**
 * Before the main process locks the journal or quits, it asks the page to save what the user is still typing. The page
 * responds with true only if all registered `save` functions have succeeded, or if there are none.
 */
function answerSaveRequests({
  listenMethod,
  send,
}: Pick<TypedIpc, 'listenMethod' | 'send'>): ShellApi['onSavePendingEdits'] {
  const savers = new Set<() => Promise<unknown>>()

  listenMethod('app:save-pending-edits')(async (requestId) => {
    const results = await Promise.allSettled([...savers].map((save) => save()))
    const saved = results.every((result) => result.status === 'fulfilled')
    send('app:pending-edits-saved', requestId, saved)
  })

  return (save) => {
    const saver = async () => save() // `async` turns an exception into a rejected promise
    savers.add(saver)
    return () => {
      savers.delete(saver)
    }
  }
}
