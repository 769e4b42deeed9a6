/**
 * Everything that passes between a window and the main process, by channel name. Both sides take their types from here,
 * so a channel with a wrong name, argument or answer does not compile. What passes is a copy of plain data; byte arrays
 * stay byte arrays.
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

/** A window asks, the main process answers. */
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

/** A window tells the main process something and hears nothing back. */
export interface Messages extends SyncMessages, SessionMessages, ShellMessages {}

/** The main process tells windows something; each is typed as the listener that receives it. */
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

/** A request as a window calls it. */
export type Request<Channel extends RequestChannel> = (
  ...args: Parameters<Requests[Channel]>
) => Promise<ReturnType<Requests[Channel]>>

/** Registers a listener and answers a function that removes exactly this registration. */
export type Listen<Channel extends NoticeChannel> = (listener: Notices[Channel]) => () => void
