/**
 * The types of the API objects through which the page talks to the main process. Most of their methods only send a
 * request: `database.entries.getByDate` sends "db:entries:getByDate". The types of these methods come from
 * `contract.ts`.
 */

import type { DayKey } from '../day-key.ts'
import type { ReflectionTurnSnapshot } from '../reflection-turn.ts'
import type { ChapterGalleryOptions, SynthesisPeriod } from '../synthesis.ts'
import type { Listen, Messages, Request, RequestChannel } from './contract.ts'
import type { WritingActivity } from './sync.ts'

/** The request methods of all channels that begin with `Prefix`, such as `getByDate` for "db:entries:getByDate". */
export type RequestsWithPrefix<Prefix extends string> = {
  [Channel in RequestChannel as Channel extends `${Prefix}${infer Method}` ? Method : never]: Request<Channel>
}

export interface DatabaseApi {
  init: Request<'db:init'>
  isInitialized: Request<'db:isInitialized'>
  entries: RequestsWithPrefix<'db:entries:'>
  moments: RequestsWithPrefix<'db:moments:'>
  threads: RequestsWithPrefix<'db:threads:'>
  relations: RequestsWithPrefix<'db:relations:'>
  pinned: RequestsWithPrefix<'db:pinned:'>
  settings: RequestsWithPrefix<'db:settings:'>
  entryAnalysis: RequestsWithPrefix<'db:entryAnalysis:'>
  reflectionPersonas: Omit<RequestsWithPrefix<'db:reflectionPersonas:'>, 'delete'> & {
    delete(id: string): ReturnType<Request<'db:reflectionPersonas:delete'>>
  }
  chats: Omit<RequestsWithPrefix<'db:chats:'>, 'listJournal'> & {
    listJournal(fromDate: DayKey, toDate: DayKey): ReturnType<Request<'db:chats:listJournal'>>
  }
  chatMessages: RequestsWithPrefix<'db:chatMessages:'>
  entryReflections: RequestsWithPrefix<'db:entryReflections:'>
  changeMoments: {
    consume(options?: { limit?: number }): ReturnType<Request<'db:changeMoments:consume'>>
    prune(options?: { olderThanMinutes?: number }): ReturnType<Request<'db:changeMoments:prune'>>
    onWritten: Listen<'db:changeLogs:written'>
  }
}

export interface ShellApi {
  /** The operating system, as in Node.js's `process.platform`. */
  platform: string
  getAiVerificationDocument: Request<'shell:getAiVerificationDocument'>
  openExternal: Request<'shell:openExternal'>
  onDeepLink: Listen<'deep-link'>
  getPendingDeepLink: Request<'shell:getPendingDeepLink'>
  onSpellcheckContextMenu: Listen<'spellcheck:context-menu'>
  replaceMisspelling: Request<'spellcheck:replace'>
  addWordToDictionary: Request<'spellcheck:add-to-dictionary'>
  showReflectionContextMenu(reflectionId: string): Promise<void>
  onReflectionContextMenuAction: Listen<'reflection:context-menu:action'>
  minimize: Request<'window:minimize'>
  toggleMaximize: Request<'window:toggle-maximize'>
  requestQuit: Request<'app:request-quit'>
  /**
   * Registers a function that saves what the user is still typing. This function is called before the journal is locked
   * or the window closes. If saving fails, the window stays open. Returns a function that ends the registration.
   */
  onSavePendingEdits(save: () => unknown): () => void
  getWindowState: Request<'window:get-state'>
  onWindowStateChange: Listen<'window:state'>
  onOpenSettingsRequested: Listen<'menu:open-settings'>
  exportJournalMarkdownArchive: Request<'shell:exportJournalMarkdownArchive'>
}

type CryptoApi = RequestsWithPrefix<'crypto:'>

type AnalysisApi = RequestsWithPrefix<'analysis:'> & {
  onSchedulingChanged: Listen<'analysis:scheduling-changed'>
}

type SynthesisApi = Omit<RequestsWithPrefix<'synthesis:'>, 'getGalleryOptions'> & {
  getGalleryOptions(period: SynthesisPeriod, targetId: string): Promise<ChapterGalleryOptions>
  onQueueStateChanged: Listen<'synthesis:queue-state-changed'>
}

type SyncApi = RequestsWithPrefix<'sync:'> & {
  notifyWritingActivity(activity?: WritingActivity): void
  onStatusChange: Listen<'sync:status-changed'>
}

interface AppStateApi {
  getState: Request<'app-state:get'>
  refreshServiceStatus: Request<'app-state:refresh-service-status'>
  setSessionValid: Request<'app-state:set-session-valid'>
  updateAccessToken: Request<'app-state:update-access-token'>
  onStateChanged: Listen<'app-state:changed'>
  hasUserCache: Request<'user-cache:exists'>
  clearAllAppData: Request<'app-state:clear-all-data'>
  getDiagnostics: Request<'app-state:diagnostics'>
  getOnboardingStep: Request<'onboarding:get-step'>
  getOnboardingUserInfo: Request<'onboarding:get-user-info'>
  startOnboarding: Request<'onboarding:start'>
  updateOnboardingStep: Request<'onboarding:update-step'>
  completeOnboarding: Request<'onboarding:complete'>
}

type SearchApi = RequestsWithPrefix<'search:'>

interface SessionApi {
  onRefreshRequested: Listen<'session:request-refresh'>
  sendRefreshResponse: Messages['session:refresh-response']
}

export interface ReflectApi {
  previewContext: Request<'chat:context:preview'>
  startTurn: Request<'chat:turn:start'>
  getTurn: Request<'chat:turn:get'>
  /** Adds a listener for the state of one reflection's current reply. Returns a function that removes it. */
  onTurnUpdate(reflectionId: string, listener: (turn: ReflectionTurnSnapshot) => void): () => void
  abortTurn: Request<'chat:turn:abort'>
  getAttention: Request<'chat:attention:get'>
  acknowledgeAttention: Request<'chat:attention:acknowledge'>
  onAttentionChanged: Listen<'chat:attention-changed'>
}

interface AppUpdateApi {
  isReady: Request<'app-update:is-ready'>
  onReadyChanged: Listen<'app-update:ready-changed'>
  requestInstallation: Request<'app-update:request-installation'>
  getState: Request<'app-update:get-state'>
  onStateChanged: Listen<'app-update:state-changed'>
  retryMandatoryUpdate: Request<'app-update:retry-mandatory'>
}

type AttachmentsApi = RequestsWithPrefix<'attachments:'>

/** The global variables that the bridge defines in the page. */
export interface BridgeGlobals {
  database: DatabaseApi
  shellAPI: ShellApi
  appCrypto: CryptoApi
  analysis: AnalysisApi
  synthesis: SynthesisApi
  sync: SyncApi
  appState: AppStateApi
  search: SearchApi
  session: SessionApi
  reflect: ReflectApi
  appUpdate: AppUpdateApi
  attachments: AttachmentsApi
  isDev: boolean
  /** The local backend's publishable key. Null outside development. */
  localSupabasePublishableKey: string | null
}
