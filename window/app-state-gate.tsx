/** Decides what fills the window: the open journal, or the screen that has to come before it. */

import { useQueryClient } from '@tanstack/react-query'
import { Outlet, useLocation, useNavigate } from '@tanstack/react-router'
import { type ReactNode, useEffect } from 'react'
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

/** `children` is what the open journal shows: the matched route, unless told otherwise. */
export function AppStateGate({ children = <Outlet /> }: { children?: ReactNode }) {
  const update = useAppUpdateState()
  const isInstallingAtLaunch = update.state.status === 'installing' && update.state.atLaunch === true
  const isHeldByUpdate = update.state.mandatory || isInstallingAtLaunch
  const appState = useAppStore((store) => store.appState)
  const isInitialized = useAppStore((store) => store.isInitialized)
  const isOnAuthPath = isAuthRoute(useLocation({ select: (location) => location.pathname }))
  const isUnlocked = appState === 'APP_UNLOCKED' || appState === 'APP_UNLOCKED_NEEDS_REAUTH'

  useServices(update.isInitialized && !isHeldByUpdate)
  useEmptyCacheAfterLock()
  useForgetfulness(isUnlocked)
  useEffect(() => {
    if (isInitialized) preloadViews()
  }, [isInitialized])

  const navigate = useNavigate()
  useEffect(() => {
    if (isInitialized && isUnlocked && isOnAuthPath) void navigate({ to: '/home', replace: true })
  }, [isInitialized, isUnlocked, isOnAuthPath, navigate])

  if (!update.isInitialized) return <Waiting />
  if (update.state.status !== 'idle' && update.state.mandatory) {
    return (
      <FullScreenFrame>
        <MandatoryUpdateScreen state={update.state} onRetry={update.retry} />
      </FullScreenFrame>
    )
  }
  if (isInstallingAtLaunch) return <Waiting text="Updating Orvale…" />
  if (!isInitialized) return <Waiting />

  switch (appState) {
    case 'APP_UPDATING':
      return (
        <FullScreenFrame>
          <JournalUpdateScreen />
        </FullScreenFrame>
      )
    case 'NO_USER':
      return (
        <FullBleed>
          <AuthScreenSwitch />
        </FullBleed>
      )
    case 'ONBOARDING_IN_PROGRESS':
      return (
        <FullBleed>
          <OnboardingFlow />
          <ReauthDialog />
        </FullBleed>
      )
    case 'APP_LOCKED':
      return (
        <FullBleed>
          <LockedScreen />
          <ReauthDialog />
        </FullBleed>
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
      if (isOnAuthPath) return <Waiting />
      return (
        <StaleDraftsToastProvider>
          {children}
          <ReleaseNotesDialog />
          <ReauthDialog />
        </StaleDraftsToastProvider>
      )
    default:
      return <Waiting />
  }
}

/** Nobody is signed in on these paths, so an open journal leaves them. */
export function isAuthRoute(path: string): boolean {
  return path === '/' || path.includes('/sign-in') || path.includes('/signup')
}

function AuthScreenSwitch() {
  const wantsSignIn = useLocation({ select: (location) => location.pathname.includes('/sign-in') })
  return wantsSignIn ? <SignInScreen /> : <SignUpScreen />
}

function FullBleed({ children }: { children: ReactNode }) {
  return <FullScreenFrame fullBleed>{children}</FullScreenFrame>
}

function Waiting({ text }: { text?: string }) {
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

/** An update that holds the window back also holds back everything that could start work in the main process. */
function useServices(mayRun: boolean): void {
  useEffect(() => {
    if (!mayRun) return
    const stopAppStateSync = startAppStateSync()
    const stopSessionBridge = startAuthSessionBridge()
    return () => {
      stopAppStateSync()
      stopSessionBridge()
    }
  }, [mayRun])
}

/**
 * What a screen reads while the journal is being locked is answered with nothing. Kept as fresh, it would open today's page
 * empty after the next unlock, and the next save would overwrite the day. Nor may anyone see what another account read.
 * The store tells its listeners before React draws, so no journal opens over an old cache.
 */
function useEmptyCacheAfterLock(): void {
  const queryClient = useQueryClient()
  useEffect(
    () =>
      useAppStore.subscribe((now, before) => {
        const wasLocked = before.appState === 'APP_LOCKED' && now.appState !== 'APP_LOCKED'
        const isAnotherUser = before.user !== null && before.user.id !== now.user?.id
        if (wasLocked || isAnotherUser) queryClient.getQueryCache().clear()
      }),
    [queryClient],
  )
}

/** Once the journal's screens are gone, the page's memory needs nothing any more of what they showed. */
function useForgetfulness(isUnlocked: boolean): void {
  const queryClient = useQueryClient()
  useEffect(() => {
    if (!isUnlocked) queryClient.removeQueries({ type: 'inactive' })
  }, [isUnlocked, queryClient])
}
