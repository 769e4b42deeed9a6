/**
 * Exports the journal as a ZIP archive that can be used without Orvale. It has a Markdown file for each day, and a
 * folder with the images.
 */

import { basename, join } from 'node:path'
import { createLogger } from '#services/logging/logger.ts'
import { toDayKey } from '#shared/day-key.ts'
import type { MarkdownExportResult } from '#shared/markdown-export.ts'
import { getDownloadsFolder } from '#shell/save-dialog.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { desktop } from '../desktop.ts'
import { type ConvertedJournal, convertEntriesToMarkdownFiles, decryptImageForExport } from './convert-entries.ts'
import { type ArchiveMember, writeArchiveAtomically } from './write-archive.ts'

const log = createLogger('MarkdownExport')

export async function exportJournalMarkdownArchive(
  userId: string,
  window: ShellWindow | null,
): Promise<MarkdownExportResult> {
  const defaultFileName = getDefaultArchiveFileName()
  const journal = await convertEntriesToMarkdownFiles(userId)
  const { skippedDates } = journal
  const exportedCount = journal.days.length
  if (exportedCount === 0) {
    log.debug('Skipped archive creation because no exportable entries were found', { skippedDates })
    return { canceled: false, archivePath: '', fileName: defaultFileName, exportedCount, skippedDates }
  }

  const archivePath = await chooseArchivePath(window, defaultFileName)
  if (!archivePath) {
    log.debug('Journal markdown export canceled')
    return { canceled: true }
  }

  await writeArchiveAtomically(archivePath, listArchiveMembers(journal))
  log.info('Journal markdown export created', { exportedCount })
  const missingAttachmentIds = [...journal.missingAttachmentIds]
  return {
    canceled: false,
    archivePath,
    fileName: basename(archivePath),
    exportedCount,
    skippedDates,
    ...(missingAttachmentIds.length > 0 && { missingAttachmentIds }),
  }
}

const getDefaultArchiveFileName = (now = new Date()) => `orvale-export-${toDayKey(now)}.zip`

/** Lets the user choose where to save the archive. Returns null if the user cancels the dialog. */
async function chooseArchivePath(window: ShellWindow | null, defaultFileName: string): Promise<string | null> {
  return desktop().dialogs.saveFile(window, {
    title: 'Export Markdown ZIP',
    button: 'Export',
    path: join(await getDownloadsFolder(), defaultFileName),
    filter: { name: 'ZIP Archive', extension: 'zip' },
  })
}

export function* listArchiveMembers({ days, images }: ConvertedJournal): Generator<ArchiveMember> {
  for (const { date, markdown } of days) yield { name: `${date}.md`, open: async () => markdown }
  for (const [name, image] of images) yield { name, open: () => decryptImageForExport(image) }
}
