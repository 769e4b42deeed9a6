/*
 * Builds two small journals from one seed, opens both with the same key, and checks the first with
 * SQL and the parsers for stored chapters and citations. The second serves only for comparison
 * with the first.
 */
import { rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { SynthesisRow } from '#db/records/chapters.ts'
import { openEncryptedDatabase } from '#main/db/open-encrypted-database.ts'
import { parseStoredChapterDocument } from '#shared/chapter-document.ts'
import { parseStoredReflectionCitations } from '#shared/citations.ts'
import { createSampleJournalFile } from './journal-file.ts'

test('creates a valid journal file with the current tables, and always the same from the same seed', () => {
  const size = {
    seed: 7,
    lastDay: '2026-03-01',
    days: 40,
    moments: 200,
    threads: 60,
    images: 50,
    chats: 9,
    messages: 80,
    longestChatExchanges: 4,
  }
  const [first, second] = ['a', 'b'].map((name) => {
    const path = join(tmpdir(), `orvale-made-up-${process.pid}-${name}`)
    createSampleJournalFile(path, 'ab'.repeat(32), size)
    const journal = openEncryptedDatabase(path, 'ab'.repeat(32))
    // Runs even if an expectation fails. The connection has to stay open until then, because the
    // queries below use it.
    onTestFinished(() => {
      journal.close()
      rmSync(path)
    })
    return journal
  })
  if (!first || !second) throw new Error('Nothing was written')

  expect(first.pragma('foreign_key_check')).toEqual([])
  const readValue = (sql: string) => first.prepare(sql).pluck().get()
  // The triggers are dropped while rows are inserted, so this count shows that they were created
  // again.
  expect(readValue("select count(*) from sqlite_schema where type = 'trigger'")).toBe(34)
  expect([readValue('select count(*) from entries'), readValue('select count(*) from moments')]).toEqual([40, 200])
  expect(readValue('select count(*) from threads where id not in (select thread_id from relations)')).toBe(0)
  // No trigger indexes the inserted moments, so a match depends on the rebuild after the inserts.
  expect(readValue("select count(*) from moments_fts where moments_fts match 'journal OR morning'")).toBeGreaterThan(0)
  // The longest chat has 4 exchanges and the other 8 share 80 / 2 - 4 = 36, which makes 40
  // questions and 40 replies.
  expect([readValue('select count(*) from chats'), readValue('select count(*) from chat_messages')]).toEqual([9, 80])
  const chapters = first.prepare<[], SynthesisRow>('select * from syntheses').all()
  const parseChapter = ({ content, period_key: key }: SynthesisRow) =>
    parseStoredChapterDocument(content, { kind: 'month', key })
  // The 40 days run from 21 January to 1 March. Only January and February have ended, hence two
  // chapters.
  expect(chapters.map((chapter) => parseChapter(chapter)?.scenes.length)).toEqual([4, 4])
  expect(chapters.map(({ citations }) => parseStoredReflectionCitations(citations).length > 3)).toEqual([true, true])
  const allText = 'select group_concat(id || content) from entries'
  expect(second.prepare(allText).pluck().get()).toBe(readValue(allText))
})
