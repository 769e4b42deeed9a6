import { type AnyRouter, getRouteApi, useRouter } from '@tanstack/react-router'
import { createContext, type ReactNode, useContext, useMemo } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import { type PeekSearch, parsePeekSearch } from '../../search-params.ts'
import { applyPeekTarget, type PeekTarget, parsePeekTarget, peekTargetToRoute } from './peek-target.ts'

export interface PeekNavigation {
  activePeek: PeekTarget | undefined
  openEntryPeek(date: DayKey): void
  openMomentPeek(momentId: string): void
  openThreadPeek(threadId: string): void
  openReflectionPeek(reflectionId: string, messageId?: string): void
  closePeek(): void
}

const PeekNavigationContext = createContext<PeekNavigation | null>(null)

export function useDetailPeekNavigation(): PeekNavigation {
  const navigation = useContext(PeekNavigationContext)
  if (!navigation) throw new Error('useDetailPeekNavigation must be used within the app layout.')
  return navigation
}

const appRoute = getRouteApi('/_app')

export function DetailPeekNavigationProvider({ children }: { children: ReactNode }) {
  const activePeek = appRoute.useSearch({ select: parsePeekTarget, structuralSharing: true })
  const actions = usePeekActions()
  const navigation = useMemo(() => ({ activePeek, ...actions }), [activePeek, actions])
  return <PeekNavigationContext value={navigation}>{children}</PeekNavigationContext>
}

function usePeekActions(): Omit<PeekNavigation, 'activePeek'> {
  const router = useRouter()
  return useMemo(() => {
    const open = (target: PeekTarget) => openPeek(router, target)
    return {
      openEntryPeek: (date) => open({ type: 'entry', date }),
      openMomentPeek: (momentId) => open({ type: 'moment', momentId }),
      openThreadPeek: (threadId) => open({ type: 'thread', threadId }),
      openReflectionPeek: (reflectionId, messageId) => open({ type: 'reflection', reflectionId, messageId }),
      closePeek: createClosePeek(router),
    }
  }, [router])
}

/**
 * Opens an item in a dialog over the current page. If such a dialog is already open, the new one replaces it in the
 * browser's history, so going back once always leads to the page.
 */
function openPeek(router: AnyRouter, target: PeekTarget): void {
  void router.navigate({
    to: '.',
    search: (search: PeekSearch) => applyPeekTarget(search, target),
    hash: true,
    replace: isPeekOpen(router),
    mask: peekTargetToRoute(target), // the window shows the URL of the item's own page
  })
}

/** Returns a function that closes the dialog and shows the page below it. */
function createClosePeek(router: AnyRouter): () => void {
  let closingState: object | undefined
  return () => {
    const { state } = router.latestLocation
    // `history.back()` only takes effect later. A second call before that would also leave the page below the dialog.
    const isAlreadyClosing = closingState === state
    if (!isPeekOpen(router) || isAlreadyClosing) return
    closingState = state
    if (router.history.canGoBack()) return router.history.back()
    const searchWithoutPeek = (search: PeekSearch) => applyPeekTarget(search)
    void router.navigate({ to: '.', search: searchWithoutPeek, hash: true, replace: true })
  }
}

function isPeekOpen(router: AnyRouter): boolean {
  return parsePeekTarget(parsePeekSearch(router.latestLocation.search)) !== undefined
}

/**
 * Returns a function that opens an item on its own page instead of in the dialog. The page replaces the dialog in the
 * browser's history.
 */
export function useOpenAsFullPage(target: PeekTarget): () => void {
  const router = useRouter()
  return () => void router.navigate({ ...peekTargetToRoute(target), replace: true })
}
