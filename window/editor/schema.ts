import { BlockNoteSchema } from '@blocknote/core'
import { entryBlockSpecs } from '#shared/editor/block-schema.ts'

export const journalEditorSchema = BlockNoteSchema.create({ blockSpecs: entryBlockSpecs })

export type JournalSchema = typeof journalEditorSchema
export type JournalBlock = JournalSchema['Block']
export type JournalKitEditor = JournalSchema['BlockNoteEditor']
