/**
 * The page's only access to the main process. This script runs before the page's own scripts and publishes the API
 * objects. Their methods only send requests and messages, or add listeners. The main process checks the arguments.
 */

import type { BridgeGlobals } from '#shared/bridge/apis.ts'
import { createDatabaseApi } from './database.ts'
import { createReflectApi } from './reflect.ts'
import { createShellApi } from './shell.ts'
import { createTypedIpc, type PageIpc } from './typed-ipc.ts'

export interface BridgeEnvironment {
  /** The operating system, as in Node.js's `process.platform`. */
  platform: string
  isDev: boolean
  localSupabasePublishableKey: string | null
}

/** Creates the API objects and publishes them. `expose` freezes a value and makes it a global variable of the page. */
export function publishBridge(
  ipc: PageIpc,
  expose: (name: string, value: unknown) => void,
  environment: BridgeEnvironment,
): void {
  const typedIpc = createTypedIpc(ipc)
  const { createRequestMethod, createRequestMethods, createListenMethod, send } = typedIpc
  const onRefreshRequested = createListenMethod('session:request-refresh')
  const getGalleryOptions = createRequestMethod('synthesis:getGalleryOptions', 1)

  const globals: BridgeGlobals = {
    database: createDatabaseApi(typedIpc),
    shellAPI: createShellApi(typedIpc, environment.platform),
    appCrypto: createRequestMethods('crypto:', {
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
      ...createRequestMethods('analysis:', {
        retryPending: 0,
        getActivityStatus: 0,
        getEntrySchedulingStatuses: 1,
        retryEntry: 1,
        getOutdatedCount: 0,
        resetOutdated: 0,
        getAnalyzedEntryCount: 0,
        resetAllToDrafts: 0,
      }),
      onSchedulingChanged: createListenMethod('analysis:scheduling-changed'),
    },
    synthesis: {
      ...createRequestMethods('synthesis:', { getGalleryOptions: 1, saveGallery: 1, getState: 1, getQueueState: 0 }),
      getGalleryOptions: (period, targetId) => getGalleryOptions({ period, targetId }),
      onQueueStateChanged: createListenMethod('synthesis:queue-state-changed'),
    },
    sync: {
      ...createRequestMethods('sync:', {
        retryJournalUpdate: 0,
        continueOfflineDuringUpdate: 0,
        getStatus: 0,
        forceSync: 0,
        countUnsynced: 0,
      }),
      notifyWritingActivity: (activity = { source: 'unknown' }) => send('sync:writing-activity', activity),
      onStatusChange: createListenMethod('sync:status-changed'),
    },
    appState: {
      getState: createRequestMethod('app-state:get', 0),
      refreshServiceStatus: createRequestMethod('app-state:refresh-service-status', 0),
      setSessionValid: createRequestMethod('app-state:set-session-valid', 2),
      updateAccessToken: createRequestMethod('app-state:update-access-token', 1),
      onStateChanged: createListenMethod('app-state:changed'),
      hasUserCache: createRequestMethod('user-cache:exists', 0),
      clearAllAppData: createRequestMethod('app-state:clear-all-data', 0),
      getDiagnostics: createRequestMethod('app-state:diagnostics', 0),
      getOnboardingStep: createRequestMethod('onboarding:get-step', 0),
      getOnboardingUserInfo: createRequestMethod('onboarding:get-user-info', 0),
      startOnboarding: createRequestMethod('onboarding:start', 2),
      updateOnboardingStep: createRequestMethod('onboarding:update-step', 1),
      completeOnboarding: createRequestMethod('onboarding:complete', 0),
    },
    search: createRequestMethods('search:', { query: 1 }),
    session: {
      onRefreshRequested: (listener) =>
        onRefreshRequested((request) => {
          if (typeof request?.requestId === 'string') listener(request)
        }),
      sendRefreshResponse: (response) => send('session:refresh-response', response),
    },
    reflect: createReflectApi(typedIpc),
    appUpdate: {
      isReady: createRequestMethod('app-update:is-ready', 0),
      onReadyChanged: createListenMethod('app-update:ready-changed'),
      requestInstallation: createRequestMethod('app-update:request-installation', 0),
      getState: createRequestMethod('app-update:get-state', 0),
      onStateChanged: createListenMethod('app-update:state-changed'),
      retryMandatoryUpdate: createRequestMethod('app-update:retry-mandatory', 0),
    },
    attachments: createRequestMethods('attachments:', {
      importImage: 1,
      readImage: 1,
      getForThread: 1,
      getForMoment: 1,
    }),
    isDev: environment.isDev,
    localSupabasePublishableKey: environment.isDev ? environment.localSupabasePublishableKey : null,
  }

  for (const [name, value] of Object.entries(globals)) expose(name, value)
}
