/**
 * The types of everything that a window and the main process send each other, by channel name. Both sides use them, so
 * code with a wrong channel name, argument or result doesn't compile. Only plain data and byte arrays can be sent, and
 * the receiver gets a copy.
 */

import type { AnalysisNotices, AnalysisRequests, EntryAnalysisRequests } from './analysis.ts'
import type { AppStateNotices, AppStateRequests } from './app-state.ts'
import type { AppUpdateNotices, AppUpdateRequests } from './app-update.ts'
import type { AttachmentRequests } from './attachments.ts'
import type { ChangeLogNotices, ChangeLogRequests } from './change-log.ts'
import type { ChatMessageRequests, ChatRequests, EntryReflectionRequests, ReflectionPersonaRequests } from './chats.ts'
import type { CryptoRequests } from './crypto.ts'
import type { DatabaseRequests } from './database.ts'
import type { EntryRequests } from './entries.ts'
import type { MomentRequests } from './moments.ts'
import type { PinnedRequests } from './pinned.ts'
import type { ReflectNotices, ReflectRequests } from './reflect.ts'
import type { RelationRequests } from './relations.ts'
import type { SearchRequests } from './search.ts'
import type { SessionMessages, SessionNotices } from './session.ts'
import type { SettingsRequests } from './settings.ts'
import type { ShellMessages, ShellNotices, ShellRequests } from './shell.ts'
import type { SyncMessages, SyncNotices, SyncRequests } from './sync.ts'
import type { SynthesisNotices, SynthesisRequests } from './synthesis.ts'
import type { ThreadRequests } from './threads.ts'

/** Requests from a window to the main process, with the type of the response. */
export interface Requests
  extends CryptoRequests,
    DatabaseRequests,
    EntryRequests,
    MomentRequests,
    ThreadRequests,
    RelationRequests,
    PinnedRequests,
    SettingsRequests,
    EntryAnalysisRequests,
    ChangeLogRequests,
    ChatRequests,
    ChatMessageRequests,
    EntryReflectionRequests,
    ReflectionPersonaRequests,
    SyncRequests,
    AnalysisRequests,
    SynthesisRequests,
    ShellRequests,
    AppStateRequests,
    SearchRequests,
    ReflectRequests,
    AppUpdateRequests,
    AttachmentRequests {}

/** Messages from a window to the main process. They get no response. */
export interface Messages extends SyncMessages, SessionMessages, ShellMessages {}

/**
 * Notices from the main process to the windows. The keys are the channel names, and the values are the types of the
 * listeners.
 */
export interface Notices
  extends AppStateNotices,
    ChangeLogNotices,
    SyncNotices,
    ReflectNotices,
    AnalysisNotices,
    SynthesisNotices,
    AppUpdateNotices,
    SessionNotices,
    ShellNotices {}

export type RequestChannel = keyof Requests
export type MessageChannel = keyof Messages
export type NoticeChannel = keyof Notices

/** The function with which a window sends a request. */
export type Request<Channel extends RequestChannel> = (
  ...args: Parameters<Requests[Channel]>
) => Promise<ReturnType<Requests[Channel]>>

/** Adds a listener. Returns a function that removes it. */
export type Listen<Channel extends NoticeChannel> = (listener: Notices[Channel]) => () => void
