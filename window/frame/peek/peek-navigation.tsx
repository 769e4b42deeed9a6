import { getRouteApi, useRouter } from '@tanstack/react-router'
import { createContext, type ReactNode, useContext, useMemo, useRef } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import { peekSearch } from '../../search-params.ts'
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
  const left = useRef<object>(null)

  return useMemo(() => {
    const isPeeking = () => parsePeekTarget(peekSearch(router.latestLocation.search)) !== undefined

    /**
     * Peeks opened out of one another share one step of the history, so that one step back always leads to the page.
     * The window's address shows the item's own page: opened afresh, that is what it leads to.
     */
    const open = (target: PeekTarget) => {
      void router.navigate({
        to: '.',
        search: (search) => applyPeekTarget(search, target),
        hash: true,
        replace: isPeeking(),
        mask: peekTargetToRoute(target),
      })
    }

    const close = () => {
      const { state } = router.latestLocation
      // The history goes back only some time after this call; asked twice, it would leave the page as well.
      if (!isPeeking() || left.current === state) return
      left.current = state
      if (router.history.canGoBack()) router.history.back()
      else void router.navigate({ to: '.', search: (search) => applyPeekTarget(search), hash: true, replace: true })
    }

    return {
      openEntryPeek: (date) => open({ type: 'entry', date }),
      openMomentPeek: (momentId) => open({ type: 'moment', momentId }),
      openThreadPeek: (threadId) => open({ type: 'thread', threadId }),
      openReflectionPeek: (reflectionId, messageId) => open({ type: 'reflection', reflectionId, messageId }),
      closePeek: close,
    }
  }, [router])
}

/** Leaves the dialog for the item's own page, in the same step of the history. */
export function useOpenAsFullPage(target: PeekTarget): () => void {
  const router = useRouter()
  return () => void router.navigate({ ...peekTargetToRoute(target), replace: true })
}
