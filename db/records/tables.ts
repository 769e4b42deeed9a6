import type { MonthlySynthesisRow, SynthesisRow } from './chapters.ts'
import type {
  AnalysisCheckpointRow,
  EntryAnalysisRow,
  EntryAttachmentRow,
  EntryRow,
  PinnedItemRow,
  SettingsRow,
} from './journal.ts'
import type {
  ChangeLogRow,
  GainedRelationRow,
  JoinedDayRow,
  LocalBackfillRow,
  NewChatDraftRow,
  OwnWordRow,
  RefusedMonthRow,
  SyncStateRow,
  UnreadableFieldRow,
  UnsentMessageRow,
  UnsentQuestionRow,
  UnsyncedDayRow,
} from './local-state.ts'
import type {
  MomentAttachmentRow,
  MomentEmbeddingRow,
  MomentRow,
  QuoteRow,
  RelationRow,
  ThreadAttachmentRow,
  ThreadRow,
} from './memory.ts'
import type {
  ChatMessageRow,
  ChatRow,
  ReflectionAttentionRow,
  ReflectionPersonaRow,
  ReflectionRewindRow,
} from './reflections.ts'

/** The type of the rows in each table, for functions that work with any table. */
export interface Tables {
  entries: EntryRow
  entry_attachments: EntryAttachmentRow
  entry_analysis: EntryAnalysisRow
  analysis_checkpoints: AnalysisCheckpointRow
  moments: MomentRow
  moment_attachments: MomentAttachmentRow
  moment_embeddings: MomentEmbeddingRow
  quotes: QuoteRow
  monthly_syntheses: MonthlySynthesisRow
  syntheses: SynthesisRow
  threads: ThreadRow
  thread_attachments: ThreadAttachmentRow
  relations: RelationRow
  pinned_items: PinnedItemRow
  settings: SettingsRow
  reflection_personas: ReflectionPersonaRow
  chats: ChatRow
  chat_messages: ChatMessageRow
  reflection_attention_state: ReflectionAttentionRow
  reflection_rewind_state: ReflectionRewindRow
  sync_state: SyncStateRow
  unsynced_days: UnsyncedDayRow
  joined_days: JoinedDayRow
  gained_relations: GainedRelationRow
  unreadable_fields: UnreadableFieldRow
  local_backfills: LocalBackfillRow
  new_chat_draft: NewChatDraftRow
  unsent_messages: UnsentMessageRow
  unsent_questions: UnsentQuestionRow
  own_words: OwnWordRow
  refused_months: RefusedMonthRow
  change_logs: ChangeLogRow
}
