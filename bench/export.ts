import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { placePictures } from '#dev/journal/pictures.ts'
import { openTenYearJournal, tenYearJournal } from '#dev/journal/ten-years.ts'
import { TEST_USER_ID } from '#dev/test-user.ts'
import { getDatabase } from '#main/db/connection.ts'
import { getEntryByDate, getStaleDraftEntries, upsertEntry } from '#main/db-ops/entries.ts'
import { archiveMembers } from '#main/export/markdown-export.ts'
import { convertJournal } from '#main/export/readable-journal.ts'
import { writeArchiveAtomically } from '#main/export/write-archive.ts'
import type { Figure } from './figures.ts'

/** In a process of its own: what this one used for other things, or for making up the journal, would count as well. */
export async function figures(): Promise<Figure[]> {
  tenYearJournal()
  const [measured] = await once(fork(import.meta.filename), 'message')
  return measured
}

async function exportWhileWriting(): Promise<Figure[]> {
  const close = openTenYearJournal()
  const folder = mkdtempSync(join(tmpdir(), 'orvale-bench-'))
  try {
    await placePictures()
    let exporting = true
    const exported = exportTo(join(folder, 'journal.zip')).finally(() => {
      exporting = false
    })
    const slowestSave = await keepWriting(() => exporting)
    await exported
    const memory = process.resourceUsage().maxRSS / 1024

    getDatabase().exec('delete from entry_attachments')
    const start = performance.now()
    await exportTo(join(folder, 'words.zip'))
    return [
      { what: 'memory while 5,000 images are exported', megabytes: memory, budget: 300 },
      { what: 'the slowest save meanwhile', ms: slowestSave, budget: 50 },
      { what: 'the words of ten years alone', ms: performance.now() - start, budget: 1900 },
    ]
  } finally {
    rmSync(folder, { recursive: true })
    close()
  }
}

const exportTo = async (path: string) =>
  writeArchiveAtomically(path, archiveMembers(await convertJournal(TEST_USER_ID)))

/** Saves a day's text many times a second. A save that has to wait for its turn takes longer. */
async function keepWriting(goesOn: () => boolean): Promise<number> {
  const entry_date = getStaleDraftEntries('9999', '9999')[0]?.entry_date ?? ''
  const content = getEntryByDate(entry_date)?.content
  let slowest = 0
  while (goesOn()) {
    const due = performance.now() + 20
    await setTimeout(20)
    upsertEntry({ entry_date, content })
    slowest = Math.max(slowest, performance.now() - due)
  }
  return slowest
}

if (process.argv[1] === import.meta.filename) process.send?.(await exportWhileWriting())
