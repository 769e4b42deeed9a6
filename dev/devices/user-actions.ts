/**
 * The actions of a user on a simulated device: writing and removing sentences, adding images, and everything else that
 * changes a journal. The text of a day is saved by the same code as in the real program.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { saveImageInEntry } from '#main/attachments/import.ts'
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
import { findSentenceIds } from './sentence-ids.ts'

/** The page of a day. `text` is what the editor shows. */
interface Page {
  autosave: Autosave
  view: DayView
  text: EntryBlock[]
  leave: () => void
}

let page: Page | null = null
let userId = ''

const readEntry = (day: string) => getEntryByDate(day) as Entry | null

/** Runs a request of the page with a short delay, because the real program sends it to another process. */
const runLater = <Answer>(request: () => Answer) => nextTurn().then(request)

const journal: Autosave['journal'] = {
  save: (day, content, baseUpdatedAt) =>
    runLater(() => upsertEntry({ entry_date: day, content, updated_at: baseUpdatedAt }) as Entry | null),
  read: (day) => runLater(() => readEntry(day)),
  setFinished: (id, _day, isFinished, updatedAt) =>
    runLater(() => (isFinished ? markEntryFinished(id, updatedAt) : resetEntryAnalysis(id))),
  delete: (id) => runLater(() => softDeleteEntry(id)),
  importImage: ({ entryId, blockId, bytes, originalName }) => {
    const image = Buffer.from(bytes)
    const shape = { mimeType: 'image/png', extension: 'png', width: 1, height: 1 } as const
    const metadata = { version: 1, originalName, ...shape, bytes: image.length } as const
    return saveImageInEntry(
      userId,
      { entryId, blockId },
      { envelope: encryptAttachmentBytes(image, testDek()), metadata },
    )
  },
}

// Like the real page, read the day again whenever the journal has changed.
onDatabaseChanged(() => {
  if (page) page.autosave.receiveEntry(readEntry(page.autosave.day))
})

function showAutosavedText(shownPage: Page) {
  shownPage.text = structuredClone(shownPage.autosave.text)
}

/** Passes the editor's text to the autosave after a change. Returns false if the text can't be changed now. */
function passTextToAutosave({ autosave, view, text }: Page): boolean {
  return autosave.updateText(text, view, autosave.state.editorKey)
}

/** Returns the item at a relative position of a list, from 0 to 1. */
const pickAtFraction = <Item>(items: Item[], fraction: number): Item | undefined =>
  items[Math.floor(fraction * items.length)]

/** Ignores the errors that occur if another device has just deleted the day. Throws all others. */
function ignoreDeletedDay(error: Error) {
  if (!['Entry not found', 'The journal entry could not be saved.'].includes(error.message)) throw error
}

const createParagraph = (id: string): EntryBlock => ({ id, type: 'paragraph', props: {}, content: [], children: [] })

/** Inserts an empty paragraph. `fraction` is its position in the text, from 0 to 1, and also determines its id. */
function insertParagraph({ text }: Page, fraction: number): EntryBlock {
  const paragraph = createParagraph(`block-${Math.floor(fraction * 1e9)}`)
  const index = Math.floor(fraction * (text.length + 1))
  text.splice(index, 0, paragraph)
  return paragraph
}

const listActiveIds = (table: string) =>
  getDatabase().prepare<[], string>(`select id from ${table} where deleted_at is null order by id`).pluck().all()

/** Sets the user for the following actions, and forgets the page that was open. Call this after opening a journal. */
export function setUserAndForgetPage(newUserId: string) {
  userId = newUserId
  page = null
}

export const userActions = {
  /** Saves the text of a day directly, without opening its page. */
  writeDay(day: string, ...sentences: string[]) {
    const blocks = sentences.map((text) => ({
      ...createParagraph(text),
      content: [{ type: 'text', text, styles: {} }],
    }))
    return upsertEntry({ entry_date: day, content: JSON.stringify(blocks) })?.id
  },

  saveDay: (day: string, content: string) => void upsertEntry({ entry_date: day, content }),

  readDay: (day: string) => readEntry(day)?.content ?? null,

  async open(day: string) {
    await userActions.leave()
    const autosave = new Autosave(day, journal)
    const opened: Page = { autosave, text: [], view: undefined as never, leave: () => {} }
    opened.view = {
      replaceText: (text) => {
        opened.text = structuredClone(text)
        return true
      },
      removeImages: () => showAutosavedText(opened),
      showImageError: () => {},
    }
    autosave.receiveEntry(readEntry(day))
    opened.leave = autosave.addView(opened.view)
    await runLater(() => showAutosavedText(opened))
    page = opened
  },

  /** Adds a sentence to a new or an existing paragraph. Returns false if the text can't be changed now. */
  addSentence(sentence: string, position: number, isNewBlock: boolean): boolean {
    if (!page) return false
    showAutosavedText(page)
    const paragraphs = page.text.filter(({ type }) => type === 'paragraph')
    const existingParagraph = isNewBlock ? undefined : pickAtFraction(paragraphs, position)
    const paragraph = existingParagraph ?? insertParagraph(page, position)
    const content = paragraph.content as unknown[]
    content.push({ type: 'text', text: `${sentence}. `, styles: {} })
    return passTextToAutosave(page)
  },

  /** Removes a sentence or a whole block from the open page. Returns the removed sentences. */
  removeText(position: number, isWholeBlock: boolean): string[] {
    if (!page) return []
    showAutosavedText(page)
    const block = pickAtFraction(page.text, position)
    if (!block) return []
    const content = block.content as unknown[] | undefined
    const removesBlock = isWholeBlock || !content || content.length < 2
    const removed = removesBlock
      ? page.text.splice(page.text.indexOf(block), 1)
      : content.splice(Math.floor(position * content.length), 1)
    return passTextToAutosave(page) ? findSentenceIds(removed) : []
  },

  async addImage(name: string): Promise<boolean> {
    if (!page) return false
    showAutosavedText(page)
    const block: EntryBlock = { id: `photo-${name}`, type: 'image', props: { url: '' }, children: [] }
    page.text.push(block)
    if (!passTextToAutosave(page)) return false
    const file = new File([`photo ${name}`], name, { type: 'image/png' })
    const imageAdded = page.autosave.addImage(file, block.id ?? '', page.view)
    return imageAdded.then(
      () => true,
      () => false, // another device has just finished or deleted the day
    )
  },

  /** Saves the open page. Returns the ids of the sentences in its text. */
  async save(): Promise<string[]> {
    if (!page) return []
    await page.autosave.flush()
    return findSentenceIds(page.autosave.text)
  },

  /** Marks the open entry as finished. Returns the ids of its sentences, or null if it couldn't be finished. */
  async finish(): Promise<string[] | null> {
    if (!page?.autosave.state.entry || page.autosave.state.entry.is_finished) return null
    const { autosave } = page
    await autosave.finish().catch(ignoreDeletedDay)
    if (!autosave.state.entry?.is_finished) return null
    return findSentenceIds(JSON.parse(autosave.state.entry?.content ?? '[]'))
  },

  async reopen() {
    if (!page?.autosave.state.entry?.is_finished) return
    await page.autosave.reopen().catch(ignoreDeletedDay)
  },

  /** Deletes a day unless its page is open. Returns the sentences that were deleted. */
  deleteDay(day: string): string[] {
    const entry = readEntry(day)
    if (!entry || page?.autosave.day === day) return []
    const removed = findSentenceIds(entry.content)
    softDeleteEntry(entry.id)
    return removed
  },

  async leave() {
    if (!page) return
    const closing = page
    await closing.autosave.flush()
    page = null
    closing.leave()
  },

  /** Simulates the analysis of a finished day: adds a moment with a thread, a quote and an embedding. */
  analyse(day: string, name: string, position: number) {
    const entry = readEntry(day)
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
      const existingId = pickAtFraction(listActiveIds('threads'), position)
      const thread_id = existingId ?? insertRow('threads', { name, type: 'WORK', summary: name }, now)
      const relation = { moment_id, thread_id, entry_id: entry.id, significance_score: 0.5, tags: ['beginning'] }
      insertRow('relations', relation, now)
      insertRow('quotes', { moment_id, content: name }, now)
      const vector = new Uint8Array(new Float32Array([position, 1, 2]).buffer)
      insertRow('moment_embeddings', { moment_id, model: 'test', dimensions: 3, status: 'ready', vector }, now)
    })()
  },

  /** Adds the missing vectors of moments, as the real program does between sync cycles. */
  addMissingEmbeddings() {
    const missing = getDatabase()
      .prepare<[], { id: string; name: string }>(`
        select moment_embeddings.id, name from moment_embeddings join moments on moments.id = moment_id
        where moment_embeddings.deleted_at is null and moments.deleted_at is null and vector is null`)
      .all()
    for (const { id, name } of missing) {
      const vector = new Uint8Array(new Float32Array([name.length, 1, 2]).buffer)
      updateRow('moment_embeddings', id, { status: 'ready', vector }, nextWriteTime())
    }
  },

  /**
   * Links an image to a moment and a thread, unless this device already has these links. Another device may create the
   * same links before the next sync.
   */
  linkImage(position: number) {
    const [moment_id, thread_id, attachment_id] = ['moments', 'threads', 'entry_attachments'].map((table) =>
      pickAtFraction(listActiveIds(table), position),
    )
    const isLinked = (table: string, column: string, id: string | undefined) =>
      getDatabase()
        .prepare(`select 1 from ${table} where ${column} = ? and attachment_id = ? and deleted_at is null`)
        .get(id, attachment_id) !== undefined
    if (!attachment_id) return
    const now = nextWriteTime()
    if (moment_id && !isLinked('moment_attachments', 'moment_id', moment_id)) {
      insertRow('moment_attachments', { moment_id, attachment_id }, now)
    }
    if (thread_id && !isLinked('thread_attachments', 'thread_id', thread_id)) {
      insertRow('thread_attachments', { thread_id, attachment_id }, now)
    }
  },

  rename(table: 'threads' | 'chats' | 'moments' | 'reflection_personas', position: number, name: string) {
    const id = pickAtFraction(listActiveIds(table), position)
    const now = nextWriteTime()
    if (id) updateRow(table, id, { name }, now)
    if (id && table === 'moments') {
      const embedding = 'select id from moment_embeddings where moment_id = ? and deleted_at is null'
      const stale = getDatabase().prepare<[string], string>(embedding).pluck().get(id)
      if (stale) updateRow('moment_embeddings', stale, { status: 'stale', vector: null }, now)
    }
    if (!id && table === 'reflection_personas') insertRow(table, { name, instructions: name }, now)
  },

  /** Adds a message to an existing chat or to a new one. */
  writeChatMessage(position: number, words: string) {
    const now = nextWriteTime()
    const existingId = position < 0.3 ? undefined : pickAtFraction(listActiveIds('chats'), position)
    const chat_id = existingId ?? insertRow('chats', { name: words, model: 'test', created_at: now }, now)
    insertRow('chat_messages', { chat_id, role: 'user', content: words }, nextWriteTime())
  },

  deleteFrom(table: 'threads' | 'chats' | 'moments' | 'reflection_personas', position: number) {
    const id = pickAtFraction(listActiveIds(table), position)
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

  /** Writes the chapter of a month, or changes it. Its id must be the same on all devices. */
  writeChapter(id: string, content: string) {
    const now = nextWriteTime()
    const chapter = { content, prompt_version: 1, model: 'test', generated_at: now, deleted_at: null }
    if (getDatabase().prepare('select 1 from syntheses where id = ?').get(id)) updateRow('syntheses', id, chapter, now)
    else insertRow('syntheses', { id, period_kind: 'month', period_key: '2020-01', ...chapter }, now)
  },
}
