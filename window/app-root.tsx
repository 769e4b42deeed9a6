import { QueryClientProvider } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import { DeepLinkListener } from './account/session/deep-links.tsx'
import { AppStateGate } from './app-state-gate.tsx'
import { ChangeLogWatcherMount } from './data/change-log-watcher.tsx'
import { createQueryClient } from './data/query-client.ts'
import { SpellcheckContextMenu } from './frame/spellcheck-context-menu.tsx'
import { SaveFailureToast } from './journal/save-failure-toast.tsx'
import { openSettingsSection } from './settings/open-settings.ts'
import { WindowTheme } from './window-theme.tsx'

/**
 * The root of the page. The components next to `AppStateGate` are active in every app state, even while nobody is
 * signed in or the journal is locked.
 */
export function AppRoot() {
  const [queryClient] = useState(createQueryClient)
  useEffect(() => globalThis.shellAPI?.onOpenSettingsRequested?.(() => openSettingsSection()), [])

  return (
    <QueryClientProvider client={queryClient}>
      <ChangeLogWatcherMount />
      <DeepLinkListener />
      <WindowTheme>
        <SpellcheckContextMenu />
        <AppStateGate />
        <SaveFailureToast />
      </WindowTheme>
    </QueryClientProvider>
  )
}
