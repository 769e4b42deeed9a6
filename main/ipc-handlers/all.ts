import { registerAnalysisHandlers } from './analysis.ts'
import { registerAppStateHandlers } from './app-state.ts'
import { registerAppUpdateHandlers } from './app-update.ts'
import { registerAttachmentHandlers } from './attachments.ts'
import { registerChatHandlers } from './chat.ts'
import { registerCryptoHandlers } from './crypto.ts'
import { registerChangeMomentsHandlers } from './database/change-log.ts'
import { registerChatMessagesHandlers } from './database/chat-messages.ts'
import { registerChatsHandlers } from './database/chats.ts'
import { registerEntriesHandlers } from './database/entries.ts'
import { registerEntryAnalysisHandlers } from './database/entry-analysis.ts'
import { registerEntryReflectionsHandlers } from './database/entry-reflections.ts'
import { registerMomentsHandlers } from './database/moments.ts'
import { registerPinnedHandlers } from './database/pinned.ts'
import { registerDatabaseHandlers } from './database/preparation.ts'
import { registerReflectionPersonasHandlers } from './database/reflection-personas.ts'
import { registerRelationsHandlers } from './database/relations.ts'
import { registerSettingsHandlers } from './database/settings.ts'
import { registerThreadsHandlers } from './database/threads.ts'
import { registerSearchHandlers } from './search.ts'
import { registerShellHandlers } from './shell.ts'
import { registerSyncManagerHandlers } from './sync.ts'
import { registerSynthesisHandlers } from './synthesis.ts'

/** Registers the handlers of all requests. Call this once, before the first window opens. */
export function setupIpcHandlers(): void {
  registerCryptoHandlers()
  registerDatabaseHandlers()
  registerEntriesHandlers()
  registerMomentsHandlers()
  registerThreadsHandlers()
  registerRelationsHandlers()
  registerPinnedHandlers()
  registerSettingsHandlers()
  registerEntryAnalysisHandlers()
  registerChangeMomentsHandlers()
  registerChatsHandlers()
  registerChatMessagesHandlers()
  registerEntryReflectionsHandlers()
  registerReflectionPersonasHandlers()
  registerSyncManagerHandlers()
  registerAnalysisHandlers()
  registerSynthesisHandlers()
  registerShellHandlers()
  registerAppStateHandlers()
  registerSearchHandlers()
  registerChatHandlers()
  registerAppUpdateHandlers()
  registerAttachmentHandlers()
}
