import { rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { SynthesisRow } from '#db/records/chapters.ts'
import { openEncryptedDatabase } from '#main/db/open-encrypted-database.ts'
import { parseStoredChapterDocument } from '#shared/chapter-document.ts'
import { parseStoredReflectionCitations } from '#shared/citations.ts'
import { writeJournal } from './write.ts'

test('a made-up journal is a sound file of the current schema, and always the same', () => {
  const size = {
    seed: 7,
    lastDay: '2026-03-01',
    days: 40,
    moments: 200,
    threads: 60,
    images: 50,
    chats: 9,
    messages: 80,
    longChat: 4,
  }
  const [first, second] = ['a', 'b'].map((name) => {
    const path = join(tmpdir(), `orvale-made-up-${process.pid}-${name}`)
    writeJournal(path, 'ab'.repeat(32), size)
    const journal = openEncryptedDatabase(path, 'ab'.repeat(32))
    onTestFinished(() => {
      journal.close()
      rmSync(path)
    })
    return journal
  })
  if (!first || !second) throw new Error('Nothing was written')

  expect(first.pragma('foreign_key_check')).toEqual([])
  const count = (sql: string) => first.prepare(sql).pluck().get()
  expect(count("select count(*) from sqlite_schema where type = 'trigger'")).toBe(34)
  expect([count('select count(*) from entries'), count('select count(*) from moments')]).toEqual([40, 200])
  expect(count('select count(*) from threads where id not in (select thread_id from relations)')).toBe(0)
  expect(count("select count(*) from moments_fts where moments_fts match 'journal OR morning'")).toBeGreaterThan(0)
  expect([count('select count(*) from chats'), count('select count(*) from chat_messages')]).toEqual([9, 80])
  const chapters = first.prepare<[], SynthesisRow>('select * from syntheses').all()
  const read = ({ content, period_key: key }: SynthesisRow) =>
    parseStoredChapterDocument(content, { kind: 'month', key })
  expect(chapters.map((chapter) => read(chapter)?.scenes.length)).toEqual([4, 4])
  expect(chapters.map(({ citations }) => parseStoredReflectionCitations(citations).length > 3)).toEqual([true, true])
  const text = 'select group_concat(id || content) from entries'
  expect(second.prepare(text).pluck().get()).toBe(count(text))
})
