import type { ShellApi } from '#shared/bridge/apis.ts'
import type { TypedIpc } from './typed-ipc.ts'

export function createShellApi(
  { createRequestMethod, createListenMethod, send }: TypedIpc,
  platform: string,
): ShellApi {
  const showReflectionContextMenu = createRequestMethod('reflection:show-context-menu', 1)
  const saveFunctions = new Set<SaveFunction>()
  saveOnRequest(saveFunctions, { createListenMethod, send })

  return {
    platform,
    getAiVerificationDocument: createRequestMethod('shell:getAiVerificationDocument', 0),
    openExternal: createRequestMethod('shell:openExternal', 1),
    onDeepLink: createListenMethod('deep-link'),
    getPendingDeepLink: createRequestMethod('shell:getPendingDeepLink', 0),
    onSpellcheckContextMenu: createListenMethod('spellcheck:context-menu'),
    replaceMisspelling: createRequestMethod('spellcheck:replace', 1),
    addWordToDictionary: createRequestMethod('spellcheck:add-to-dictionary', 1),
    showReflectionContextMenu: (reflectionId) => showReflectionContextMenu({ reflectionId }),
    onReflectionContextMenuAction: createListenMethod('reflection:context-menu:action'),
    minimize: createRequestMethod('window:minimize', 0),
    toggleMaximize: createRequestMethod('window:toggle-maximize', 0),
    requestQuit: createRequestMethod('app:request-quit', 0),
    onSavePendingEdits: (save) => addSaveFunction(saveFunctions, save),
    getWindowState: createRequestMethod('window:get-state', 0),
    onWindowStateChange: createListenMethod('window:state'),
    onOpenSettingsRequested: createListenMethod('menu:open-settings'),
    exportJournalMarkdownArchive: createRequestMethod('shell:exportJournalMarkdownArchive', 0),
  }
}

type SaveFunction = () => Promise<unknown>

/**
 * Before the main process locks the journal or quits, it asks the page to save what the user is still typing. The page
 * responds with true only if all registered functions have succeeded, or if there are none.
 */
function saveOnRequest(
  saveFunctions: Set<SaveFunction>,
  { createListenMethod, send }: Pick<TypedIpc, 'createListenMethod' | 'send'>,
) {
  const onSaveRequested = createListenMethod('app:save-pending-edits')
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
