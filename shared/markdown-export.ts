import type { DayKey } from './day-key.ts'

export type MarkdownExportResult =
  | { canceled: true }
  | {
      canceled: false
      /** Empty when there was nothing to export. */
      archivePath: string
      fileName: string
      exportedCount: number
      /** Days that could not be converted. */
      skippedDates: DayKey[]
      /** Images that could not be read; absent when there are none. */
      missingAttachmentIds?: string[]
    }
