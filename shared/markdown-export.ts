import type { DayKey } from './day-key.ts'

export type MarkdownExportResult =
  | { canceled: true }
  | {
      canceled: false
      /** Empty if there was nothing to export. */
      archivePath: string
      fileName: string
      exportedCount: number
      /** Days that couldn't be converted to Markdown. */
      skippedDates: DayKey[]
      /** Ids of images that couldn't be read. Missing if all were read. */
      missingAttachmentIds?: string[]
    }
