import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { createImageFiles } from '#dev/journal/images.ts'
import { ensureTenYearJournalFile, openTenYearJournal } from '#dev/journal/ten-year-journal.ts'
import { TEST_USER_ID } from '#dev/test-user.ts'
import { getDatabase } from '#main/db/connection.ts'
import { getEntryByDate, getStaleDraftEntries, upsertEntry } from '#main/db-ops/entries.ts'
import { convertEntriesToMarkdownFiles } from '#main/export/convert-entries.ts'
import { listArchiveMembers } from '#main/export/markdown-export.ts'
import { writeArchiveAtomically } from '#main/export/write-archive.ts'
import type { Measurement } from './measurement.ts'

/** Measures the export in a new process, because earlier benchmarks have already used memory in this one. */
export async function measureExport(): Promise<Measurement[]> {
  ensureTenYearJournalFile() // creating the journal would also need memory in the new process
  const exportProcess = fork(import.meta.filename)
  const [measurements] = await once(exportProcess, 'message')
  return measurements
}

async function measureExportWhileWriting(): Promise<Measurement[]> {
  const close = openTenYearJournal()
  const folder = mkdtempSync(join(tmpdir(), 'orvale-bench-'))
  try {
    await createImageFiles()
    let isExporting = true
    const exportFinished = exportJournal(join(folder, 'journal.zip')).finally(() => {
      isExporting = false
    })
    const slowestSaveMs = await measureSlowestSaveWhile(() => isExporting)
    await exportFinished
    const megabytes = process.resourceUsage().maxRSS / 1024

    getDatabase().exec('delete from entry_attachments')
    const start = performance.now()
    await exportJournal(join(folder, 'words.zip'))
    const timeWithoutImages = performance.now() - start
    return [
      { what: 'memory while 5,000 images are exported', megabytes, budget: 300 },
      { what: '  the slowest save in the meantime', ms: slowestSaveMs, budget: 50 },
      { what: 'export ten years without images', ms: timeWithoutImages, budget: 1900 },
    ]
  } finally {
    rmSync(folder, { recursive: true })
    close()
  }
}

async function exportJournal(path: string): Promise<void> {
  const journal = await convertEntriesToMarkdownFiles(TEST_USER_ID)
  await writeArchiveAtomically(path, listArchiveMembers(journal))
}

/**
 * Saves a day's text every 20 ms during the export. Returns the longest time that a save took, including the time for
 * which the export delayed it.
 */
async function measureSlowestSaveWhile(shouldContinue: () => boolean): Promise<number> {
  const entry_date = findAnyDraft()?.entry_date ?? ''
  const content = getEntryByDate(entry_date)?.content
  let slowestMs = 0
  while (shouldContinue()) {
    const expectedStart = performance.now() + 20
    await setTimeout(20)
    upsertEntry({ entry_date, content })
    slowestMs = Math.max(slowestMs, performance.now() - expectedStart)
  }
  return slowestMs
}

/** Returns any draft. The search is for drafts from before the year 9999, so it finds all of them. */
const findAnyDraft = () => getStaleDraftEntries('9999', '9999')[0]

// If `measureExport` has started this file in a new process, measure the export, and send back the results.
if (process.argv[1] === import.meta.filename) process.send?.(await measureExportWhileWriting())
