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
  const { requestMethodWithArgs, requestMethodsWithArgs, listenMethod, send } = typedIpc
  const onRefreshRequested = listenMethod('session:request-refresh')
  const getGalleryOptions = requestMethodWithArgs('synthesis:getGalleryOptions', 1)

  const globals: BridgeGlobals = {
    database: createDatabaseApi(typedIpc),
    shellAPI: createShellApi(typedIpc, environment.platform),
    appCrypto: requestMethodsWithArgs('crypto:', {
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
      ...requestMethodsWithArgs('analysis:', {
        retryPending: 0,
        getActivityStatus: 0,
        getEntrySchedulingStatuses: 1,
        retryEntry: 1,
        getOutdatedCount: 0,
        resetOutdated: 0,
        getAnalyzedEntryCount: 0,
        resetAllToDrafts: 0,
      }),
      onSchedulingChanged: listenMethod('analysis:scheduling-changed'),
    },
    synthesis: {
      ...requestMethodsWithArgs('synthesis:', { getGalleryOptions: 1, saveGallery: 1, getState: 1, getQueueState: 0 }),
      getGalleryOptions: (period, targetId) => getGalleryOptions({ period, targetId }),
      onQueueStateChanged: listenMethod('synthesis:queue-state-changed'),
    },
    sync: {
      ...requestMethodsWithArgs('sync:', {
        retryJournalUpdate: 0,
        continueOfflineDuringUpdate: 0,
        getStatus: 0,
        forceSync: 0,
        countUnsynced: 0,
      }),
      notifyWritingActivity: (activity = { source: 'unknown' }) => send('sync:writing-activity', activity),
      onStatusChange: listenMethod('sync:status-changed'),
    },
    appState: {
      getState: requestMethodWithArgs('app-state:get', 0),
      refreshServiceStatus: requestMethodWithArgs('app-state:refresh-service-status', 0),
      setSessionValid: requestMethodWithArgs('app-state:set-session-valid', 2),
      updateAccessToken: requestMethodWithArgs('app-state:update-access-token', 1),
      onStateChanged: listenMethod('app-state:changed'),
      hasUserCache: requestMethodWithArgs('user-cache:exists', 0),
      clearAllAppData: requestMethodWithArgs('app-state:clear-all-data', 0),
      getDiagnostics: requestMethodWithArgs('app-state:diagnostics', 0),
      getOnboardingStep: requestMethodWithArgs('onboarding:get-step', 0),
      getOnboardingUserInfo: requestMethodWithArgs('onboarding:get-user-info', 0),
      startOnboarding: requestMethodWithArgs('onboarding:start', 2),
      updateOnboardingStep: requestMethodWithArgs('onboarding:update-step', 1),
      completeOnboarding: requestMethodWithArgs('onboarding:complete', 0),
    },
    search: requestMethodsWithArgs('search:', { query: 1 }),
    session: {
      onRefreshRequested: (listener) =>
        onRefreshRequested((request) => {
          if (typeof request?.requestId === 'string') listener(request)
        }),
      sendRefreshResponse: (response) => send('session:refresh-response', response),
    },
    reflect: createReflectApi(typedIpc),
    appUpdate: {
      isReady: requestMethodWithArgs('app-update:is-ready', 0),
      onReadyChanged: listenMethod('app-update:ready-changed'),
      requestInstallation: requestMethodWithArgs('app-update:request-installation', 0),
      getState: requestMethodWithArgs('app-update:get-state', 0),
      onStateChanged: listenMethod('app-update:state-changed'),
      retryMandatoryUpdate: requestMethodWithArgs('app-update:retry-mandatory', 0),
    },
    attachments: requestMethodsWithArgs('attachments:', {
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
