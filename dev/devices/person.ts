/**
 * Who sits at a device: opens a day, writes and takes out sentences, adds photos, finishes, deletes, and does all else that
 * changes a journal. The day's text goes through the same code as on the page of the program.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { placeImage } from '#main/attachments/import.ts'
import { getDatabase } from '#main/db/connection.ts'
import { onDatabaseChanged } from '#main/db-ops/change-notices.ts'
import {
  getEntryByDate,
  markEntryFinished,
  resetEntryAnalysis,
  softDeleteEntry,
  upsertEntry,
} from '#main/db-ops/entries.ts'
import { softDeleteMoment } from '#main/db-ops/moments.ts'
import { getPinnedStatus, pinItem, unpinItem } from '#main/db-ops/pinned.ts'
import { insertRow, nextWriteTime, tombstone, tombstoneRowsBy, updateRow } from '#main/db-ops/records.ts'
import { upsertSettings } from '#main/db-ops/settings.ts'
import { softDeleteThread } from '#main/db-ops/threads.ts'
import { encryptAttachmentBytes } from '#services/attachments/envelope.ts'
import type { Entry } from '#shared/entries.ts'
import type { EntryBlock } from '#shared/entry-document.ts'
import { Autosave, type DayView } from '#window/journal/autosave.ts'
import { testDek } from '../test-user.ts'
import { sentencesIn } from './sentences.ts'

/** The open page, with the text as its editor shows it. */
interface Page {
  autosave: Autosave
  view: DayView
  text: EntryBlock[]
  leave: () => void
}

let page: Page | null = null
let userId = ''

const read = (day: string) => getEntryByDate(day) as Entry | null

/** As the window asks: each request is answered in its turn, a moment later. */
const later = <Answer>(work: () => Answer) => nextTurn().then(work)

const journal: Autosave['journal'] = {
  save: (day, content, baseUpdatedAt) =>
    later(() => upsertEntry({ entry_date: day, content, updated_at: baseUpdatedAt }) as Entry | null),
  read: (day) => later(() => read(day)),
  setFinished: (id, _day, isFinished, updatedAt) =>
    later(() => (isFinished ? markEntryFinished(id, updatedAt) : resetEntryAnalysis(id))),
  delete: (id) => later(() => softDeleteEntry(id)),
  importImage: ({ entryId, blockId, bytes, originalName }) => {
    const image = Buffer.from(bytes)
    const shape = { mimeType: 'image/png', extension: 'png', width: 1, height: 1 } as const
    const metadata = { version: 1, originalName, ...shape, bytes: image.length } as const
    return placeImage(userId, { entryId, blockId }, { envelope: encryptAttachmentBytes(image, testDek()), metadata })
  },
}

/** The window reads a day again whenever the journal has changed. */
onDatabaseChanged(() => {
  if (page) page.autosave.receiveEntry(read(page.autosave.day))
})

function show(opened: Page) {
  opened.text = structuredClone(opened.autosave.text)
}

/** What the editor does with a change: it hands over its whole text. */
function write({ autosave, view, text }: Page): boolean {
  return autosave.updateText(text, view, autosave.state.editorKey)
}

const pickFrom = <Thing>(things: Thing[], where: number): Thing | undefined => things[Math.floor(where * things.length)]
/** At this very moment, and with nothing on the page that would bring the day back. */
function unlessDeletedElsewhere(error: Error) {
  if (!['Entry not found', 'The journal entry could not be saved.'].includes(error.message)) throw error
}

const paragraph = (id: string): EntryBlock => ({ id, type: 'paragraph', props: {}, content: [], children: [] })

const liveIds = (table: string) =>
  getDatabase().prepare<[], string>(`select id from ${table} where deleted_at is null order by id`).pluck().all()

/** Sits down at the journal that has just been opened. */
export function sitDown(id: string) {
  userId = id
  page = null
}

export const person = {
  /** Writes a whole day at once, without a page. */
  writeDay(day: string, ...sentences: string[]) {
    const blocks = sentences.map((text) => ({ ...paragraph(text), content: [{ type: 'text', text, styles: {} }] }))
    return upsertEntry({ entry_date: day, content: JSON.stringify(blocks) })?.id
  },

  saveDay: (day: string, content: string) => void upsertEntry({ entry_date: day, content }),

  readDay: (day: string) => read(day)?.content ?? null,

  async open(day: string) {
    await person.leave()
    const autosave = new Autosave(day, journal)
    const opened: Page = { autosave, text: [], view: undefined as never, leave: () => {} }
    opened.view = {
      replaceText: (text) => {
        opened.text = structuredClone(text)
        return true
      },
      removeImages: () => show(opened),
      showImageError: () => {},
    }
    autosave.receiveEntry(read(day))
    opened.leave = autosave.addView(opened.view)
    await later(() => show(opened))
    page = opened
  },

  /** The sentence stands in a new block, or in one that is there. Answers whether the page took it. */
  add(sentence: string, where: number, isNewBlock: boolean): boolean {
    if (!page) return false
    show(page)
    let block = isNewBlock
      ? undefined
      : pickFrom(
          page.text.filter(({ type }) => type === 'paragraph'),
          where,
        )
    if (!block) {
      block = paragraph(`block-${Math.floor(where * 1e9)}`)
      page.text.splice(Math.floor(where * (page.text.length + 1)), 0, block)
    }
    ;(block.content as unknown[]).push({ type: 'text', text: `${sentence}. `, styles: {} })
    return write(page)
  },

  /** Takes out a sentence or a whole block. Answers which sentences are gone. */
  cut(where: number, isWholeBlock: boolean): string[] {
    if (!page) return []
    show(page)
    const block = pickFrom(page.text, where)
    if (!block) return []
    const content = block.content as unknown[] | undefined
    const isBlock = isWholeBlock || !content || content.length < 2
    const gone = isBlock
      ? page.text.splice(page.text.indexOf(block), 1)
      : content.splice(Math.floor(where * content.length), 1)
    return write(page) ? sentencesIn(gone) : []
  },

  async addPhoto(name: string): Promise<boolean> {
    if (!page) return false
    show(page)
    const block: EntryBlock = { id: `photo-${name}`, type: 'image', props: { url: '' }, children: [] }
    page.text.push(block)
    if (!write(page)) return false
    const file = new File([`photo ${name}`], name, { type: 'image/png' })
    const place = page.autosave.addImage(file, block.id ?? '', page.view)
    return place.then(
      () => true,
      () => false, // finished or deleted elsewhere at that moment
    )
  },

  /** Answers the sentences that are in the journal now. */
  async save(): Promise<string[]> {
    if (!page) return []
    await page.autosave.flush()
    return sentencesIn(page.autosave.text)
  },

  /** Answers the sentences of the finished text. */
  async finish(): Promise<string[] | null> {
    if (!page?.autosave.state.entry || page.autosave.state.entry.is_finished) return null
    const { autosave } = page
    await autosave.finish().catch(unlessDeletedElsewhere)
    if (!autosave.state.entry?.is_finished) return null
    return sentencesIn(JSON.parse(autosave.state.entry?.content ?? '[]'))
  },

  async reopen() {
    if (!page?.autosave.state.entry?.is_finished) return
    await page.autosave.reopen().catch(unlessDeletedElsewhere)
  },

  /** Answers the sentences that went with the day. */
  deleteDay(day: string): string[] {
    const entry = read(day)
    if (!entry || page?.autosave.day === day) return []
    const gone = sentencesIn(entry.content)
    softDeleteEntry(entry.id)
    return gone
  },

  async leave() {
    if (!page) return
    const closing = page
    await closing.autosave.flush()
    page = null
    closing.leave()
  },

  /** What the analysis does with a day, in short. */
  analyse(day: string, name: string, where: number) {
    const entry = read(day)
    if (!entry?.is_finished) return
    const now = nextWriteTime()
    getDatabase().transaction(() => {
      const analysis = getDatabase()
        .prepare<[string], string>('select id from entry_analysis where entry_id = ? and deleted_at is null')
        .pluck()
        .get(entry.id)
      if (analysis) updateRow('entry_analysis', analysis, { status: 'done' }, now)
      else insertRow('entry_analysis', { entry_id: entry.id, status: 'done', error: null, version: 1 }, now)
      const moment_id = insertRow('moments', { entry_id: entry.id, date: day, name, summary: name, content: name }, now)
      const known = pickFrom(liveIds('threads'), where)
      const thread_id = known ?? insertRow('threads', { name, type: 'WORK', summary: name }, now)
      const tie = { moment_id, thread_id, entry_id: entry.id, significance_score: 0.5, tags: ['beginning'] }
      insertRow('relations', tie, now)
      insertRow('quotes', { moment_id, content: name }, now)
      const vector = new Uint8Array(new Float32Array([where, 1, 2]).buffer)
      insertRow('moment_embeddings', { moment_id, model: 'test', dimensions: 3, status: 'ready', vector }, now)
    })()
  },

  /** Gives each moment that lacks one its vector, as the program does between the cycles. */
  embed() {
    const lacking = getDatabase()
      .prepare<[], { id: string; name: string }>(`
        select moment_embeddings.id, name from moment_embeddings join moments on moments.id = moment_id
        where moment_embeddings.deleted_at is null and moments.deleted_at is null and vector is null`)
      .all()
    for (const { id, name } of lacking) {
      const vector = new Uint8Array(new Float32Array([name.length, 1, 2]).buffer)
      updateRow('moment_embeddings', id, { status: 'ready', vector }, nextWriteTime())
    }
  },

  /** Ties any photo to any moment and thread, as two devices can do at the same time. */
  illustrate(where: number) {
    const [moment_id, thread_id, attachment_id] = ['moments', 'threads', 'entry_attachments'].map((table) =>
      pickFrom(liveIds(table), where),
    )
    const isThere = (table: string, column: string, id: string | undefined) =>
      getDatabase()
        .prepare(`select 1 from ${table} where ${column} = ? and attachment_id = ? and deleted_at is null`)
        .get(id, attachment_id) !== undefined
    if (!attachment_id) return
    const now = nextWriteTime()
    if (moment_id && !isThere('moment_attachments', 'moment_id', moment_id)) {
      insertRow('moment_attachments', { moment_id, attachment_id }, now)
    }
    if (thread_id && !isThere('thread_attachments', 'thread_id', thread_id)) {
      insertRow('thread_attachments', { thread_id, attachment_id }, now)
    }
  },

  rename(table: 'threads' | 'chats' | 'moments' | 'reflection_personas', where: number, name: string) {
    const id = pickFrom(liveIds(table), where)
    const now = nextWriteTime()
    if (id) updateRow(table, id, { name }, now)
    if (id && table === 'moments') {
      const embedding = 'select id from moment_embeddings where moment_id = ? and deleted_at is null'
      const stale = getDatabase().prepare<[string], string>(embedding).pluck().get(id)
      if (stale) updateRow('moment_embeddings', stale, { status: 'stale', vector: null }, now)
    }
    if (!id && table === 'reflection_personas') insertRow(table, { name, instructions: name }, now)
  },

  /** Says something in a chat, perhaps in a new one. */
  chat(where: number, words: string) {
    const now = nextWriteTime()
    const known = where < 0.3 ? undefined : pickFrom(liveIds('chats'), where)
    const chat_id = known ?? insertRow('chats', { name: words, model: 'test', created_at: now }, now)
    insertRow('chat_messages', { chat_id, role: 'user', content: words }, nextWriteTime())
  },

  deleteFrom(table: 'threads' | 'chats' | 'moments' | 'reflection_personas', where: number) {
    const id = pickFrom(liveIds(table), where)
    if (!id) return
    if (table === 'threads') softDeleteThread(id)
    else if (table === 'moments') softDeleteMoment(id)
    else {
      const now = nextWriteTime()
      if (table === 'chats') tombstoneRowsBy('chat_messages', 'chat_id', [id], now)
      tombstone(table, [id], now)
    }
  },

  pin(entryDate: string) {
    const { pinnedId } = getPinnedStatus({ type: 'entry', entryDate })
    if (pinnedId) unpinItem(pinnedId)
    else pinItem({ type: 'entry', entryDate })
  },

  setName(display_name: string) {
    upsertSettings({ display_name })
  },

  /** The month's chapter has one id on all devices. */
  writeChapter(id: string, content: string) {
    const now = nextWriteTime()
    const chapter = { content, prompt_version: 1, model: 'test', generated_at: now, deleted_at: null }
    if (getDatabase().prepare('select 1 from syntheses where id = ?').get(id)) updateRow('syntheses', id, chapter, now)
    else insertRow('syntheses', { id, period_kind: 'month', period_key: '2020-01', ...chapter }, now)
  },
}
