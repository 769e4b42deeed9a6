/**
 * Shows the open journal, or the screen that is needed before it, such as the sign-in, the lock screen or an update.
 */

import { useQueryClient } from '@tanstack/react-query'
import { Outlet, useLocation, useNavigate } from '@tanstack/react-router'
import { type ReactNode, useEffect } from 'react'
import type { AppStateKind } from '#shared/app-state.ts'
import { startAuthSessionBridge } from './account/session/session-bridge.ts'
import { FullScreenFrame } from './frame/full-screen-frame.tsx'
import { JournalUpdateScreen } from './frame/journal-update-screen.tsx'
import { MandatoryUpdateScreen } from './frame/mandatory-update-screen.tsx'
import { StaleDraftsToastProvider } from './journal/stale-drafts-toast.tsx'
import { lazyView, preloadViews } from './lazy-view.tsx'
import { startAppStateSync } from './state/app-state-sync.ts'
import { useAppStore } from './state/app-store.ts'
import { useAppUpdateState } from './state/app-update.ts'
import { Spinner } from './ui/spinner.tsx'

const SignInScreen = lazyView(() => import('./account/sign-in-screen.tsx'), 'SignInScreen')
const SignUpScreen = lazyView(() => import('./account/sign-up-screen.tsx'), 'SignUpScreen')
const OnboardingFlow = lazyView(() => import('./account/onboarding-flow.tsx'), 'OnboardingFlow')
const LockedScreen = lazyView(() => import('./account/locked-screen.tsx'), 'LockedScreen')
const ServiceUnavailableCard = lazyView(
  () => import('./account/service-unavailable-card.tsx'),
  'ServiceUnavailableCard',
)
const ReleaseNotesDialog = lazyView(
  () => import('./frame/release-notes/release-notes-dialog.tsx'),
  'ReleaseNotesDialog',
)
const ReauthDialog = lazyView(() => import('./account/reauth-dialog.tsx'), 'ReauthDialog')

/**
 * Shows `children` while the journal is open, and otherwise the screen for the app state, such as the lock screen. By
 * default, `children` is the page of the current route.
 */
export function AppStateGate({ children = <Outlet /> }: { children?: ReactNode }) {
  const update = useAppUpdateState()
  const isInstallingAtLaunch = update.state.status === 'installing' && update.state.atLaunch === true
  const isBlockedByUpdate = update.state.mandatory || isInstallingAtLaunch
  const appState = useAppStore((store) => store.appState)
  const isUnlocked = appState === 'APP_UNLOCKED' || appState === 'APP_UNLOCKED_NEEDS_REAUTH'
  const isInitialized = useAppStore((store) => store.isInitialized)
  const isOnAuthPath = isAuthRoute(useLocation({ select: (location) => location.pathname }))

  useAppStateAndSessionSync(update.isInitialized && !isBlockedByUpdate)
  useClearCacheOnUnlockOrUserChange()
  useClearInactiveQueriesOnLock(isUnlocked)
  useEffect(() => {
    if (isInitialized) preloadViews()
  }, [isInitialized])
  useRedirectToHome(isInitialized && isUnlocked && isOnAuthPath)

  if (!update.isInitialized) return <LoadingScreen />
  if (update.state.status !== 'idle' && update.state.mandatory) {
    return (
      <FullScreenFrame>
        <MandatoryUpdateScreen state={update.state} onRetry={update.retry} />
      </FullScreenFrame>
    )
  }
  if (isInstallingAtLaunch) return <LoadingScreen text="Updating Orvale…" />
  if (!isInitialized || (isUnlocked && isOnAuthPath)) return <LoadingScreen />
  return getScreen(appState, children)
}

function getScreen(appState: AppStateKind, openJournal: ReactNode): ReactNode {
  switch (appState) {
    case 'APP_UPDATING':
      return (
        <FullScreenFrame>
          <JournalUpdateScreen />
        </FullScreenFrame>
      )
    case 'NO_USER':
      return (
        <FullWindow>
          <AuthScreenSwitch />
        </FullWindow>
      )
    case 'ONBOARDING_IN_PROGRESS':
      return (
        <FullWindow>
          <OnboardingFlow />
          <ReauthDialog />
        </FullWindow>
      )
    case 'APP_LOCKED':
      return (
        <FullWindow>
          <LockedScreen />
          <ReauthDialog />
        </FullWindow>
      )
    case 'BLOCKED_REQUIRES_INTERNET':
    case 'BLOCKED_REQUIRES_SERVER':
      return (
        <FullScreenFrame>
          <ServiceUnavailableCard reason={appState === 'BLOCKED_REQUIRES_INTERNET' ? 'internet' : 'server'} />
        </FullScreenFrame>
      )
    case 'APP_UNLOCKED':
    case 'APP_UNLOCKED_NEEDS_REAUTH':
      return (
        <StaleDraftsToastProvider>
          {openJournal}
          <ReleaseNotesDialog />
          <ReauthDialog />
        </StaleDraftsToastProvider>
      )
    default:
      return <LoadingScreen />
  }
}

/**
 * Returns whether a path belongs to the sign-in screens. While the journal is open, the user is redirected from these
 * paths to the home page.
 */
export function isAuthRoute(path: string): boolean {
  return path === '/' || path.includes('/sign-in') || path.includes('/signup')
}

function useRedirectToHome(isNeeded: boolean): void {
  const navigate = useNavigate()
  useEffect(() => {
    if (isNeeded) void navigate({ to: '/home', replace: true })
  }, [isNeeded, navigate])
}

function AuthScreenSwitch() {
  const isSignInPath = useLocation({ select: (location) => location.pathname.includes('/sign-in') })
  return isSignInPath ? <SignInScreen /> : <SignUpScreen />
}

function FullWindow({ children }: { children: ReactNode }) {
  return <FullScreenFrame fullBleed>{children}</FullScreenFrame>
}

function LoadingScreen({ text }: { text?: string }) {
  return (
    <div className="appear-late">
      <FullScreenFrame>
        {text ? (
          <p role="status" className="flex items-center gap-3 text-ui text-ink-soft">
            <Spinner role="presentation" aria-hidden /> {text}
          </p>
        ) : (
          <Spinner className="size-5" />
        )}
      </FullScreenFrame>
    </div>
  )
}

/**
 * Exchanges the app state and the session with the main process. Set `isEnabled` to false while an update must be
 * installed before Orvale can be used. Otherwise, the exchange could start other work in the main process.
 */
function useAppStateAndSessionSync(isEnabled: boolean): void {
  useEffect(() => {
    if (!isEnabled) return
    const stopAppStateSync = startAppStateSync()
    const stopSessionBridge = startAuthSessionBridge()
    return () => {
      stopAppStateSync()
      stopSessionBridge()
    }
  }, [isEnabled])
}

/**
 * Clears the query cache when the journal is unlocked or the user changes.
 *
 * While the journal is being locked, queries return empty results. If they stayed in the cache, the unlocked journal
 * would look empty. The cache must not keep the data of another account either.
 *
 * The store notifies its listeners before React renders, so the journal never opens with the old cache.
 */
function useClearCacheOnUnlockOrUserChange(): void {
  const queryClient = useQueryClient()
  useEffect(
    () =>
      useAppStore.subscribe((state, previousState) => {
        const hasLeftLockScreen = previousState.appState === 'APP_LOCKED' && state.appState !== 'APP_LOCKED'
        const hasUserChanged = previousState.user !== null && previousState.user.id !== state.user?.id
        if (hasLeftLockScreen || hasUserChanged) queryClient.getQueryCache().clear()
      }),
    [queryClient],
  )
}

/** Removes the journal's data from the page's memory when the journal is closed. */
function useClearInactiveQueriesOnLock(isUnlocked: boolean): void {
  const queryClient = useQueryClient()
  useEffect(() => {
    if (!isUnlocked) queryClient.removeQueries({ type: 'inactive' })
  }, [isUnlocked, queryClient])
}
