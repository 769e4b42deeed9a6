import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { createImageFiles } from '#dev/journal/images.ts'
import { getTenYearJournalPath, openTenYearJournal } from '#dev/journal/ten-year-journal.ts'
import { TEST_USER_ID } from '#dev/test-user.ts'
import { getDatabase } from '#main/db/connection.ts'
import { getEntryByDate, getStaleDraftEntries, upsertEntry } from '#main/db-ops/entries.ts'
import { archiveMembers } from '#main/export/markdown-export.ts'
import { convertJournal } from '#main/export/readable-journal.ts'
import { writeArchiveAtomically } from '#main/export/write-archive.ts'
import type { Measurement } from './measurement.ts'

/** Exports in a new process. Otherwise, the memory that this process has used for other things would count, too. */
export async function measure(): Promise<Measurement[]> {
  getTenYearJournalPath()
  const [measurements] = await once(fork(import.meta.filename), 'message')
  return measurements
}

async function measureExport(): Promise<Measurement[]> {
  const close = openTenYearJournal()
  const folder = mkdtempSync(join(tmpdir(), 'orvale-bench-'))
  try {
    await createImageFiles()
    let isExporting = true
    const exportFinished = exportTo(join(folder, 'journal.zip')).finally(() => {
      isExporting = false
    })
    const slowestSaveMs = await saveWhile(() => isExporting)
    await exportFinished
    const memory = process.resourceUsage().maxRSS / 1024

    getDatabase().exec('delete from entry_attachments')
    const start = performance.now()
    await exportTo(join(folder, 'words.zip'))
    return [
      { what: 'memory while 5,000 images are exported', megabytes: memory, budget: 300 },
      { what: '  the slowest save in the meantime', ms: slowestSaveMs, budget: 50 },
      { what: 'export ten years without images', ms: performance.now() - start, budget: 1900 },
    ]
  } finally {
    rmSync(folder, { recursive: true })
    close()
  }
}

const exportTo = async (path: string) =>
  writeArchiveAtomically(path, archiveMembers(await convertJournal(TEST_USER_ID)))

/**
 * Saves a day's text every 20 ms. Returns the longest time that a save took, including the time that it had to wait.
 */
async function saveWhile(shouldContinue: () => boolean): Promise<number> {
  const entry_date = getStaleDraftEntries('9999', '9999')[0]?.entry_date ?? ''
  const content = getEntryByDate(entry_date)?.content
  let slowest = 0
  while (shouldContinue()) {
    const expectedAt = performance.now() + 20
    await setTimeout(20)
    upsertEntry({ entry_date, content })
    slowest = Math.max(slowest, performance.now() - expectedAt)
  }
  return slowest
}

if (process.argv[1] === import.meta.filename) process.send?.(await measureExport())
