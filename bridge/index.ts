/**
 * The only way from the page to the main process. It runs before the page's own scripts and publishes twelve objects,
 * whose methods ask, tell or listen and do nothing else: whoever answers also checks.
 */

import type { BridgeGlobals } from '#shared/bridge/apis.ts'
import { databaseApi } from './database.ts'
import { type PageIpc, typedLine } from './line.ts'
import { reflectApi } from './reflect.ts'
import { shellApi } from './shell.ts'

export interface BridgeEnvironment {
  /** Of the operating system, as Node.js names it. */
  platform: string
  isDev: boolean
  /** Publishable key of the local backend, when one is set. */
  localSupabasePublishableKey: string | null
}

/** `expose` publishes a value under a name of the page's global object, and freezes it. */
export function publishBridge(
  ipc: PageIpc,
  expose: (name: string, value: unknown) => void,
  environment: BridgeEnvironment,
): void {
  const line = typedLine(ipc)
  const { request, requestsUnder, listen, send } = line
  const getGalleryOptions = request('synthesis:getGalleryOptions', 1)

  const globals: BridgeGlobals = {
    database: databaseApi(line),
    shellAPI: shellApi(line, environment.platform),
    appCrypto: requestsUnder('crypto:', {
      setup: 1,
      unlock: 1,
      restoreCacheFromRemote: 1,
      lock: 0,
      changePassword: 1,
      hasRecoveryKey: 0,
      generateRecoveryKey: 0,
      regenerateRecoveryKey: 0,
      revokeRecoveryKey: 0,
      resetPasswordWithRecoveryKey: 1,
      autoUnlock: 1,
      getUnlockPreferences: 0,
      setUnlockMode: 1,
    }),
    analysis: {
      ...requestsUnder('analysis:', {
        retryPending: 0,
        getActivityStatus: 0,
        getEntrySchedulingStatuses: 1,
        retryEntry: 1,
        getOutdatedCount: 0,
        resetOutdated: 0,
        getAnalyzedEntryCount: 0,
        resetAllToDrafts: 0,
      }),
      onSchedulingChanged: listen('analysis:scheduling-changed'),
    },
    synthesis: {
      ...requestsUnder('synthesis:', { getGalleryOptions: 1, saveGallery: 1, getState: 1, getQueueState: 0 }),
      getGalleryOptions: (period, targetId) => getGalleryOptions({ period, targetId }),
      onQueueStateChanged: listen('synthesis:queue-state-changed'),
    },
    sync: {
      ...requestsUnder('sync:', {
        retryJournalUpdate: 0,
        continueOfflineDuringUpdate: 0,
        getStatus: 0,
        forceSync: 0,
        countUnsynced: 0,
      }),
      notifyWritingActivity: (activity = { source: 'unknown' }) => send('sync:writing-activity', activity),
      onStatusChange: listen('sync:status-changed'),
    },
    appState: {
      getState: request('app-state:get', 0),
      refreshServiceStatus: request('app-state:refresh-service-status', 0),
      setSessionValid: request('app-state:set-session-valid', 2),
      updateAccessToken: request('app-state:update-access-token', 1),
      onStateChanged: listen('app-state:changed'),
      hasUserCache: request('user-cache:exists', 0),
      clearAllAppData: request('app-state:clear-all-data', 0),
      getDiagnostics: request('app-state:diagnostics', 0),
      getOnboardingStep: request('onboarding:get-step', 0),
      getOnboardingUserInfo: request('onboarding:get-user-info', 0),
      startOnboarding: request('onboarding:start', 2),
      updateOnboardingStep: request('onboarding:update-step', 1),
      completeOnboarding: request('onboarding:complete', 0),
    },
    search: requestsUnder('search:', { query: 1 }),
    session: {
      onRefreshRequested: (listener) =>
        listen('session:request-refresh')((refresh) => {
          if (typeof refresh?.requestId === 'string') listener(refresh)
        }),
      sendRefreshResponse: (response) => send('session:refresh-response', response),
    },
    reflect: reflectApi(line),
    appUpdate: {
      isReady: request('app-update:is-ready', 0),
      onReadyChanged: listen('app-update:ready-changed'),
      requestInstallation: request('app-update:request-installation', 0),
      getState: request('app-update:get-state', 0),
      onStateChanged: listen('app-update:state-changed'),
      retryMandatoryUpdate: request('app-update:retry-mandatory', 0),
    },
    attachments: requestsUnder('attachments:', { importImage: 1, readImage: 1, getForThread: 1, getForMoment: 1 }),
    isDev: environment.isDev,
    localSupabasePublishableKey: environment.isDev ? environment.localSupabasePublishableKey : null,
  }

  for (const [name, value] of Object.entries(globals)) expose(name, value)
}
