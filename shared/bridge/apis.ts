/**
 * The twelve objects that the bridge publishes in the page. Where a method only passes its arguments on, its name is the
 * last part of its channel and its type follows from the contract.
 */

import type { DayKey } from '../day-key.ts'
import type { ReflectionTurnSnapshot } from '../reflection-turn.ts'
import type { ChapterGalleryOptions, SynthesisPeriod } from '../synthesis.ts'
import type { Listen, Messages, Request, RequestChannel } from './contract.ts'
import type { WritingActivity } from './sync.ts'

/** The requests on channels that begin with `Prefix`: "db:entries:getByDate" becomes `getByDate`. */
export type RequestsUnder<Prefix extends string> = {
  [Channel in RequestChannel as Channel extends `${Prefix}${infer Method}` ? Method : never]: Request<Channel>
}

export interface DatabaseApi {
  init: Request<'db:init'>
  isInitialized: Request<'db:isInitialized'>
  entries: RequestsUnder<'db:entries:'>
  moments: RequestsUnder<'db:moments:'>
  threads: RequestsUnder<'db:threads:'>
  relations: RequestsUnder<'db:relations:'>
  pinned: RequestsUnder<'db:pinned:'>
  settings: RequestsUnder<'db:settings:'>
  entryAnalysis: RequestsUnder<'db:entryAnalysis:'>
  reflectionPersonas: Omit<RequestsUnder<'db:reflectionPersonas:'>, 'delete'> & {
    delete(id: string): ReturnType<Request<'db:reflectionPersonas:delete'>>
  }
  chats: Omit<RequestsUnder<'db:chats:'>, 'listJournal'> & {
    listJournal(fromDate: DayKey, toDate: DayKey): ReturnType<Request<'db:chats:listJournal'>>
  }
  chatMessages: RequestsUnder<'db:chatMessages:'>
  entryReflections: RequestsUnder<'db:entryReflections:'>
  changeMoments: {
    consume(options?: { limit?: number }): ReturnType<Request<'db:changeMoments:consume'>>
    prune(options?: { olderThanMinutes?: number }): ReturnType<Request<'db:changeMoments:prune'>>
    onWritten: Listen<'db:changeLogs:written'>
  }
}

export interface ShellApi {
  /** Of the operating system, as Node.js names it. */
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
  /** `save` is called before the journal goes away; the window stays open when it rejects. */
  onSavePendingEdits(save: () => unknown): () => void
  getWindowState: Request<'window:get-state'>
  onWindowStateChange: Listen<'window:state'>
  onOpenSettingsRequested: Listen<'menu:open-settings'>
  exportJournalMarkdownArchive: Request<'shell:exportJournalMarkdownArchive'>
}

type CryptoApi = RequestsUnder<'crypto:'>

type AnalysisApi = RequestsUnder<'analysis:'> & {
  onSchedulingChanged: Listen<'analysis:scheduling-changed'>
}

type SynthesisApi = Omit<RequestsUnder<'synthesis:'>, 'getGalleryOptions'> & {
  getGalleryOptions(period: SynthesisPeriod, targetId: string): Promise<ChapterGalleryOptions>
  onQueueStateChanged: Listen<'synthesis:queue-state-changed'>
}

type SyncApi = RequestsUnder<'sync:'> & {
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

type SearchApi = RequestsUnder<'search:'>

interface SessionApi {
  onRefreshRequested: Listen<'session:request-refresh'>
  sendRefreshResponse: Messages['session:refresh-response']
}

export interface ReflectApi {
  previewContext: Request<'chat:context:preview'>
  startTurn: Request<'chat:turn:start'>
  getTurn: Request<'chat:turn:get'>
  /** Hears only of the given reflection. */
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

type AttachmentsApi = RequestsUnder<'attachments:'>

/** What the bridge publishes, by the names under which the page finds it, in this order. */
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
  /** Null outside development. */
  localSupabasePublishableKey: string | null
}
