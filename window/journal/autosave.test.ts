/**
 * Changes a day in many ways with unfortunate timing. In the end the journal must always contain exactly the text that
 * the user sees on the page.
 */

import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { ENTRY_CHANGED, type Entry } from '#shared/entries.ts'
import { type EntryBlock, walkBlocks } from '#shared/entry-document.ts'
import { IMAGE_REFUSALS } from '#shared/entry-images.ts'
import { Autosave, type DayView, type Journal } from './autosave.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

const DAY = '2026-10-22'
const UPLOADED_IMAGE_URL = 'orvale-attachment:1f0c2b9e-6f5d-4c3a-9b1e-0d2f4a6c8e10'
const WEB_IMAGE_URL = 'https://example.org/map.png'

/** A fake of the main process. It handles one request after the other and takes `latency` milliseconds for each. */
class FakeJournal implements Journal {
  entry: Entry | null = null
  latency = 5
  errorMessage: string | null = null
  saveCount = 0
  #clock = 0
  #queue: Promise<unknown> = Promise.resolve()

  #respond<Answer>(work: () => Answer): Promise<Answer> {
    const answer = this.#queue.then(async () => {
      await wait(this.latency)
      if (this.errorMessage) throw new Error(this.errorMessage)
      return work()
    })
    this.#queue = answer.catch(() => {})
    return answer
  }

  #write(change: Partial<Entry>): Entry {
    this.#clock += 1
    const updated_at = new Date(this.#clock).toISOString()
    const newEntry = { id: 'day', entry_date: DAY, content: null, word_count: 0, is_finished: false, deleted_at: null }
    this.entry = { ...newEntry, ...this.entry, ...change, updated_at, sync_status: 'dirty' }
    return this.entry
  }

  /** Replaces the text as if another device had changed it. */
  writeOnOtherDevice(words: string): Entry {
    return this.#write({ content: JSON.stringify([paragraph(words)]) })
  }

  addOnOtherDevice(words: string): void {
    this.#write({ content: JSON.stringify([...JSON.parse(this.entry?.content ?? '[]'), paragraph(words)]) })
  }

  save = (_day: string, content: string, baseUpdatedAt: string | null) =>
    this.#respond(() => {
      this.saveCount += 1
      const text: EntryBlock[] = JSON.parse(content)
      if (baseUpdatedAt !== (this.entry?.updated_at ?? null)) throw new Error(ENTRY_CHANGED)
      if (this.entry?.is_finished && content !== this.entry.content)
        throw new Error('Reopen this entry before editing it')
      if (text.some(({ props }) => props?.url === WEB_IMAGE_URL)) throw new Error(IMAGE_REFUSALS.foreign)
      if (!this.entry && wordsOf(text) === '') return null
      return this.#write({ content })
    })
  read = () => this.#respond(() => this.entry)
  setFinished = (_id: string, _day: string, is_finished: boolean, updatedAt?: string) =>
    this.#respond(() => {
      if (updatedAt && updatedAt !== this.entry?.updated_at) throw new Error(ENTRY_CHANGED)
      return this.#write({ is_finished })
    })
  delete = () =>
    this.#respond(() => {
      this.entry = null
    })
  importImage: Journal['importImage'] = ({ entryId, blockId, originalName: name }) =>
    this.#respond(() => {
      const text: EntryBlock[] = JSON.parse(this.entry?.content ?? '[]')
      const block = text.find(({ id }) => id === blockId)
      if (!block || this.entry?.is_finished) throw new Error('This journal entry cannot accept images')
      block.props = { ...block.props, name, url: UPLOADED_IMAGE_URL, showPreview: true }
      this.#write({ content: JSON.stringify(text) })
      return {
        id: UPLOADED_IMAGE_URL,
        entryId,
        url: UPLOADED_IMAGE_URL,
        name,
        mimeType: 'image/png',
        width: 1,
        height: 1,
        bytes: 1,
      }
    })

  get words(): string {
    return wordsOf(JSON.parse(this.entry?.content ?? '[]'))
  }
}

/** A fake of a page with its editor. As in the real page, a new `editorKey` creates a new editor. */
class FakePage implements DayView {
  imageErrors: string[] = []
  #editorKey = 0
  #text: EntryBlock[] = []
  #isClosed = false
  readonly #leave: () => void

  constructor(readonly day: Autosave) {
    this.#leave = day.addView(this)
  }

  /** Creates a new editor if the day requires one, and returns the editor's text. */
  #syncEditor(): EntryBlock[] {
    if (this.#editorKey !== this.day.state.editorKey) this.#text = this.day.text
    this.#editorKey = this.day.state.editorKey
    return this.#text
  }
  get words(): string {
    return wordsOf(this.#syncEditor())
  }
  get isWritable(): boolean {
    return this.day.state.editableView === this
  }

  #change(text: EntryBlock[]): void {
    this.#text = text
    if (!this.#isClosed) this.day.updateText(text, this, this.#editorKey)
  }
  type(words: string): void {
    this.#change([...this.#syncEditor(), paragraph(words)])
  }
  /** Rewords the only paragraph, which keeps its id. */
  correct(words: string): void {
    this.#syncEditor()
    this.#change([{ ...paragraph(words), id: 'corrected' }])
  }
  clear(): void {
    this.#syncEditor()
    this.#change([])
  }
  paste(url: string, id = 'image'): void {
    this.#change([...this.#syncEditor(), { id, type: 'image', props: { url }, children: [] }])
  }
  /** Adds an image block and uploads its file. If the upload fails, the block is removed. */
  async upload(): Promise<void> {
    this.paste('', 'upload')
    const file = new File(['png'], 'a.png', { type: 'image/png' })
    try {
      const { name, url } = await this.day.addImage(file, 'upload', this)
      const props = { name, url, showPreview: true }
      this.#change(this.#text.map((block) => (block.id === 'upload' ? { ...block, props } : block)))
    } catch {
      this.removeImages(['upload'])
    }
  }
  replaceText(text: EntryBlock[]): boolean {
    this.#change(text)
    return true
  }
  removeImages(ids: string[]): void {
    this.#change(this.#text.filter(({ id }) => !ids.includes(id ?? '')))
  }
  showImageError(reason: string): void {
    this.imageErrors.push(reason)
  }
  close(): void {
    this.#isClosed = true
    this.#leave()
  }
}

function openDay(store = new FakeJournal()) {
  const day = new Autosave(DAY, store)
  const page = new FakePage(day)
  day.receiveEntry(store.entry)
  return { store, day, page }
}

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
const advanceTime = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const paragraph = (words: string): EntryBlock => ({
  id: words,
  type: 'paragraph',
  content: [{ text: words }],
  children: [],
})
const wordsOf = (text: EntryBlock[]) =>
  [...walkBlocks(text)]
    .map(({ type, content, props }) =>
      type === 'image' ? `[${props?.url}]` : (content as { text: string }[])[0]?.text,
    )
    .join(' ')

type Scenario = (scene: ReturnType<typeof openDay>) => unknown

const SCENARIOS: [name: string, story: Scenario, ending: string][] = [
  [
    'typing during a save',
    async ({ store, page }) => {
      store.latency = 2000
      page.type('one')
      await advanceTime(900)
      page.type('two')
    },
    'one two',
  ],
  [
    'a save without a response',
    async ({ store, page }) => {
      const { save } = store
      store.save = () => new Promise(() => {})
      page.type('one')
      await advanceTime(900)
      store.save = save
      page.type('two')
    },
    'one two',
  ],
  [
    'closing the day during the second of two slow saves',
    async ({ store, day, page }) => {
      store.latency = 1500
      page.type('one')
      await advanceTime(900)
      page.type('two')
      await advanceTime(1500)
      await Promise.all([day.flush().then(() => expect(store.words).toBe('one two')), advanceTime(6000)])
    },
    'one two',
  ],
  [
    'closing the page after a failed save',
    async ({ store, day, page }) => {
      store.errorMessage = 'disk full'
      page.type('one')
      await advanceTime(900)
      expect(day.state.failure).toBe('disk full')
      store.errorMessage = null
      page.close()
    },
    'one',
  ],
  [
    'a change on another device while saves fail',
    async ({ store, day, page }) => {
      store.errorMessage = 'disk full'
      page.type('one')
      await advanceTime(900)
      day.receiveEntry(store.writeOnOtherDevice('theirs'))
      expect(page.words).toBe('one')
      store.errorMessage = null
      page.type('two')
    },
    'one two theirs',
  ],
  [
    'a change on another device while nothing is unsaved',
    async ({ store, day, page }) => {
      page.type('one')
      await advanceTime(900)
      day.receiveEntry(store.writeOnOtherDevice('theirs'))
      await advanceTime(20)
      page.type('two')
    },
    'theirs two',
  ],
  [
    'continuous typing while another device changes the day',
    async ({ store, page }) => {
      page.type('one')
      await advanceTime(900)
      for (const letter of 'abcdefgh') {
        page.type(letter)
        await advanceTime(700)
        if (letter === 'c') store.addOnOtherDevice('theirs')
        if (letter === 'e') store.addOnOtherDevice('more')
      }
    },
    'one a b c d e f g h theirs more',
  ],
  [
    'correcting text that was saved without a response',
    async ({ store, page }) => {
      const { save } = store
      page.correct('one')
      await advanceTime(900)
      store.save = async (...draft) => save(...draft).then(() => new Promise(() => {}))
      page.correct('two')
      await advanceTime(900)
      store.save = save
      page.correct('three')
    },
    'three',
  ],
  [
    'receiving an outdated entry after a save',
    async ({ store, day, page }) => {
      const before = store.writeOnOtherDevice('before')
      day.receiveEntry(before)
      await advanceTime(20)
      page.type('one')
      await advanceTime(900)
      day.receiveEntry(before)
      expect(page.words).toBe('before one')
    },
    'before one',
  ],
  [
    'typing while the first save creates the entry',
    async ({ store, day, page }) => {
      page.type('one')
      await advanceTime(806)
      page.type('two')
      day.receiveEntry(store.entry)
    },
    'one two',
  ],
  [
    'typing after the journal was locked',
    async ({ store, day, page }) => {
      page.type('one')
      const saved = day.flush()
      await advanceTime(10)
      await saved
      store.errorMessage = 'Not authenticated'
      page.type('two')
      page.close()
      await advanceTime(1000)
      expect(day.canBeDropped).toBe(false)
      store.errorMessage = null
      expect(new FakePage(day).words).toBe('one two')
    },
    'one two',
  ],
  [
    'finishing the day before the last change is saved',
    async ({ store, day, page }) => {
      page.type('one')
      await Promise.all([day.finish(), advanceTime(20)])
      expect(store.entry?.is_finished).toBe(true)
      expect(page.isWritable).toBe(false)
    },
    'one',
  ],
  [
    'finishing the day while another device adds text, which is shown first',
    async ({ store, day, page }) => {
      page.type('one')
      const finished = day.finish()
      await advanceTime(7) // the text is saved, but the entry isn't finished yet
      store.addOnOtherDevice('two')
      await Promise.all([finished, advanceTime(50)])
      expect(store.entry?.is_finished).toBe(true)
      expect(page.words).toBe('one two')
    },
    'one two',
  ],
  [
    'a failed attempt to finish the day',
    async ({ store, day, page }) => {
      store.setFinished = () => Promise.reject(new Error('no'))
      page.type('one')
      await Promise.all([expect(day.finish()).rejects.toThrow('no'), advanceTime(20)])
      page.type('two')
    },
    'one two',
  ],
  [
    'typing while the day is finished on another device, which reopens it',
    async ({ store, day, page }) => {
      page.type('one')
      await advanceTime(900)
      page.type('two')
      await Promise.all([store.setFinished('day', DAY, true), advanceTime(900)])
      day.receiveEntry(store.entry)
      expect(store.entry?.is_finished).toBe(false)
      expect(day.state.editableView).toBe(page)
    },
    'one two',
  ],
  [
    'a slow deletion before the last change is saved',
    async ({ store, day, page }) => {
      page.type('one')
      await advanceTime(900)
      store.latency = 2000
      page.type('two')
      await Promise.all([day.delete(), advanceTime(3000)])
      page.close()
    },
    '',
  ],
  [
    'deleting the day during a save that is rejected because of an image',
    async ({ store, day, page }) => {
      page.type('one')
      await advanceTime(900)
      store.latency = 500
      page.paste(WEB_IMAGE_URL)
      await advanceTime(900)
      await Promise.all([day.delete(), advanceTime(3000)])
      page.close()
    },
    '',
  ],
  [
    'a failed deletion',
    async ({ store, day, page }) => {
      page.type('one')
      await advanceTime(900)
      store.delete = () => Promise.reject(new Error('no'))
      page.type('two')
      await Promise.all([expect(day.delete()).rejects.toThrow('no'), advanceTime(20)])
    },
    'one two',
  ],
  [
    'deleting the day between two image uploads',
    async ({ store, day, page }) => {
      page.type('one')
      await advanceTime(900)
      store.latency = 300
      void page.upload()
      await advanceTime(100)
      const deletion = day.delete()
      await advanceTime(400)
      void page.upload()
      await Promise.all([deletion, advanceTime(2000)])
      expect(page.words).toBe('')
    },
    '',
  ],
  [
    'typing during an image upload',
    async ({ store, page }) => {
      store.latency = 600
      const upload = page.upload()
      await advanceTime(700)
      page.type('one')
      await advanceTime(3000)
      await upload
      page.type('two')
    },
    `[${UPLOADED_IMAGE_URL}] one two`,
  ],
  [
    'closing the page with unsaved text during an image upload',
    async ({ store, page }) => {
      store.latency = 600
      void page.upload()
      await advanceTime(700)
      page.type('one')
      page.close()
    },
    `[${UPLOADED_IMAGE_URL}] one`,
  ],
  [
    'reopening the day during an image upload, and typing immediately',
    async ({ store, day, page }) => {
      page.type('one')
      await advanceTime(900)
      const { importImage } = store
      store.importImage = (image) => wait(3000).then(() => importImage(image))
      void page.upload()
      await advanceTime(100)
      page.close()
      await advanceTime(50)
      const again = new FakePage(day)
      await advanceTime(50)
      again.type('two')
      await advanceTime(2900)
      expect(again.words).toBe(`one [${UPLOADED_IMAGE_URL}] two`)
      again.type('three')
    },
    `one [${UPLOADED_IMAGE_URL}] two three`,
  ],
  [
    'closing the window during an image upload',
    async ({ store, day, page }) => {
      store.latency = 600
      void page.upload()
      await advanceTime(100)
      await Promise.all([
        day.flush().then(() => expect(store.words).toBe(`[${UPLOADED_IMAGE_URL}]`)),
        advanceTime(3000),
      ])
    },
    `[${UPLOADED_IMAGE_URL}]`,
  ],
  [
    'finishing the day during an image upload',
    async ({ store, day, page }) => {
      store.latency = 100
      await Promise.all([page.upload(), day.finish(), advanceTime(3000)])
      expect(store.entry?.is_finished).toBe(true)
    },
    `[${UPLOADED_IMAGE_URL}]`,
  ],
  [
    'removing an image right after its upload, and closing the page',
    async ({ page }) => {
      page.type('one')
      await Promise.all([page.upload(), advanceTime(20)])
      page.removeImages(['upload'])
      page.close()
    },
    'one',
  ],
  [
    'removing an image right after its upload, and typing',
    async ({ page }) => {
      await Promise.all([page.upload(), advanceTime(20)])
      for (const letter of 'abcdefgh') {
        page.type(letter)
        if (letter === 'b') page.removeImages(['upload'])
        await advanceTime(700)
      }
    },
    'a b c d e f g h',
  ],
  [
    'removing an image during its upload',
    async ({ store, page }) => {
      page.type('one')
      store.latency = 300
      void page.upload()
      await advanceTime(450)
      page.removeImages(['upload'])
    },
    'one',
  ],
  [
    'pasting an image from the web, and typing',
    async ({ page }) => {
      page.type('one')
      await advanceTime(900)
      page.paste(WEB_IMAGE_URL)
      await advanceTime(400)
      page.type('two')
      await advanceTime(805)
      page.type('three')
      await advanceTime(20)
      expect(page.imageErrors).toEqual([IMAGE_REFUSALS.foreign])
    },
    'one two three',
  ],
  [
    'pasting an image from the web beside an uploaded one',
    async ({ page }) => {
      await Promise.all([page.upload(), advanceTime(20)])
      page.paste(WEB_IMAGE_URL)
    },
    `[${UPLOADED_IMAGE_URL}]`,
  ],
  [
    'pasting an image from the web, and closing the page immediately',
    async ({ page }) => {
      page.type('one')
      page.paste(WEB_IMAGE_URL)
      page.close()
    },
    'one',
  ],
  [
    'editing the day in a dialog over its page',
    async ({ store, day, page }) => {
      page.type('one')
      store.latency = 100
      const dialog = new FakePage(day)
      expect(dialog.isWritable).toBe(false)
      await advanceTime(200)
      expect([page.isWritable, dialog.isWritable]).toEqual([false, true])
      page.type('lost in the page below')
      dialog.type('two')
      dialog.close()
      expect(page.isWritable).toBe(false)
      await advanceTime(200)
      expect([page.isWritable, page.words]).toEqual([true, 'one two'])
      page.type('three')
    },
    'one two three',
  ],
  [
    'reopening a dialog while the text from its first opening is being saved',
    async ({ store, day, page }) => {
      page.type('one')
      await advanceTime(900)
      store.latency = 100
      const dialog = new FakePage(day)
      await advanceTime(20)
      dialog.type('two')
      dialog.close()
      const reopenedDialog = new FakePage(day)
      await advanceTime(1000)
      reopenedDialog.close()
      await advanceTime(1000)
      page.type('three')
    },
    'one two three',
  ],
  [
    'typing and deleting a word on an empty day',
    async ({ page }) => {
      page.type('one')
      page.clear()
    },
    '',
  ],
]

describe('keeps journal and page identical after', () => {
  test.each(SCENARIOS)('%s', async (_name, story, ending) => {
    const scene = openDay()
    await story(scene)
    await advanceTime(10_000)
    expect(scene.store.words).toBe(ending)
    expect(wordsOf(scene.day.text)).toBe(ending)
    expect(scene.day.state).toMatchObject({ isSettled: true, failure: null })
  })
})

test('saves every five seconds during continuous typing, and otherwise 800 ms after the last keystroke', async () => {
  const { store, page } = openDay()
  for (let letter = 0; letter < 120; letter++) {
    page.type(`${letter}`)
    await advanceTime(100)
  }
  expect(store.saveCount).toBe(2)
  await advanceTime(706)
  expect(store.saveCount).toBe(3)
})

test('saves on time in a busy browser whose timers do not run while the user types', async () => {
  const { store, page } = openDay()
  const start = performance.now()
  const clock = vi.spyOn(performance, 'now')
  onTestFinished(() => clock.mockRestore())
  for (let letter = 0; letter < 120; letter++) {
    clock.mockReturnValue(start + letter * 100)
    page.type(`${letter}`)
  }
  await advanceTime(20)
  expect(store.saveCount).toBeGreaterThan(1)
})

test.each(['[{', '{"pages":[]}'])(
  'never overwrites a stored text that can not be read, such as %s',
  async (content) => {
    const store = new FakeJournal()
    store.writeOnOtherDevice('whole')
    const validEntry = store.entry as Entry
    const { day, page } = openDay(Object.assign(new FakeJournal(), { entry: { ...validEntry, content } }))
    expect(day.state.isUnreadable).toBe(true)
    page.close()
    await advanceTime(1000)
    expect((day.journal as FakeJournal).saveCount).toBe(0)
    const repairedEntry = { ...validEntry, updated_at: new Date().toISOString() }
    Object.assign(day.journal, { entry: repairedEntry })
    day.receiveEntry(repairedEntry)
    await advanceTime(20)
    expect(day.state.isUnreadable).toBe(false)
    expect(wordsOf(day.text)).toBe('whole')
  },
)
