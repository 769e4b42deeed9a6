import type { ShellApi } from '#shared/bridge/apis.ts'
import type { TypedIpc } from './typed-ipc.ts'

export function createShellApi({ requestMethodWithArgs, listenMethod, send }: TypedIpc, platform: string): ShellApi {
  const showReflectionContextMenu = requestMethodWithArgs('reflection:show-context-menu', 1)
  const saveFunctions = new Set<SaveFunction>()
  saveOnRequest(saveFunctions, { listenMethod, send })

  return {
    platform,
    getAiVerificationDocument: requestMethodWithArgs('shell:getAiVerificationDocument', 0),
    openExternal: requestMethodWithArgs('shell:openExternal', 1),
    onDeepLink: listenMethod('deep-link'),
    getPendingDeepLink: requestMethodWithArgs('shell:getPendingDeepLink', 0),
    onSpellcheckContextMenu: listenMethod('spellcheck:context-menu'),
    replaceMisspelling: requestMethodWithArgs('spellcheck:replace', 1),
    addWordToDictionary: requestMethodWithArgs('spellcheck:add-to-dictionary', 1),
    showReflectionContextMenu: (reflectionId) => showReflectionContextMenu({ reflectionId }),
    onReflectionContextMenuAction: listenMethod('reflection:context-menu:action'),
    minimize: requestMethodWithArgs('window:minimize', 0),
    toggleMaximize: requestMethodWithArgs('window:toggle-maximize', 0),
    requestQuit: requestMethodWithArgs('app:request-quit', 0),
    onSavePendingEdits: (save) => addSaveFunction(saveFunctions, save),
    getWindowState: requestMethodWithArgs('window:get-state', 0),
    onWindowStateChange: listenMethod('window:state'),
    onOpenSettingsRequested: listenMethod('menu:open-settings'),
    exportJournalMarkdownArchive: requestMethodWithArgs('shell:exportJournalMarkdownArchive', 0),
  }
}

type SaveFunction = () => Promise<unknown>

/**
 * Before the main process locks the journal or quits, it asks the page to save what the user is still typing. The page
 * responds with true only if all registered functions have succeeded, or if there are none.
 */
function saveOnRequest(
  saveFunctions: Set<SaveFunction>,
  { listenMethod, send }: Pick<TypedIpc, 'listenMethod' | 'send'>,
) {
  const onSaveRequested = listenMethod('app:save-pending-edits')
  onSaveRequested(async (requestId) => {
    const results = await Promise.allSettled([...saveFunctions].map((save) => save()))
    const haveAllSucceeded = results.every((result) => result.status === 'fulfilled')
    send('app:pending-edits-saved', requestId, haveAllSucceeded)
  })
}

function addSaveFunction(saveFunctions: Set<SaveFunction>, save: () => unknown): () => void {
  const saver = async () => save() // `async` turns an exception into a rejected promise
  saveFunctions.add(saver)
  return () => {
    saveFunctions.delete(saver)
  }
}
