import type { ShellApi } from '#shared/bridge/apis.ts'
import type { Line } from './line.ts'

export function shellApi({ request, listen, send }: Line, platform: string): ShellApi {
  const showReflectionContextMenu = request('reflection:show-context-menu', 1)

  return {
    platform,
    getAiVerificationDocument: request('shell:getAiVerificationDocument', 0),
    openExternal: request('shell:openExternal', 1),
    onDeepLink: listen('deep-link'),
    getPendingDeepLink: request('shell:getPendingDeepLink', 0),
    onSpellcheckContextMenu: listen('spellcheck:context-menu'),
    replaceMisspelling: request('spellcheck:replace', 1),
    addWordToDictionary: request('spellcheck:add-to-dictionary', 1),
    showReflectionContextMenu: (reflectionId) => showReflectionContextMenu({ reflectionId }),
    onReflectionContextMenuAction: listen('reflection:context-menu:action'),
    minimize: request('window:minimize', 0),
    toggleMaximize: request('window:toggle-maximize', 0),
    requestQuit: request('app:request-quit', 0),
    onSavePendingEdits: answerSaveRequests({ listen, send }),
    getWindowState: request('window:get-state', 0),
    onWindowStateChange: listen('window:state'),
    onOpenSettingsRequested: listen('menu:open-settings'),
    exportJournalMarkdownArchive: request('shell:exportJournalMarkdownArchive', 0),
  }
}

/**
 * Before the journal goes away the main process asks the page to save what is being written. The answer is true only when
 * everyone who registered has saved; without anyone there is nothing to lose.
 */
function answerSaveRequests({ listen, send }: Pick<Line, 'listen' | 'send'>): ShellApi['onSavePendingEdits'] {
  const savers = new Set<() => Promise<unknown>>()

  listen('app:save-pending-edits')(async (requestId) => {
    const results = await Promise.allSettled([...savers].map((save) => save()))
    const saved = results.every((result) => result.status === 'fulfilled')
    send('app:pending-edits-saved', requestId, saved)
  })

  return (save) => {
    const saver = async () => save() // one that throws counts as one that rejects
    savers.add(saver)
    return () => {
      savers.delete(saver)
    }
  }
}
