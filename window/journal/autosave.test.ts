/** Writing with hostile timing. Whatever happens, the journal ends with what the person sees on the page. */

import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { ENTRY_CHANGED, type Entry } from '#shared/entries.ts'
import { type EntryBlock, walkBlocks } from '#shared/entry-document.ts'
import { IMAGE_REFUSALS } from '#shared/entry-images.ts'
import { Autosave, type DayView, type Journal } from './autosave.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

const DAY = '2026-10-22'
const UPLOADED = 'orvale-attachment:1f0c2b9e-6f5d-4c3a-9b1e-0d2f4a6c8e10'
const FOREIGN = 'https://example.org/map.png'

/** Stands in for the main process: one request after the other, each as late as `latency` says. */
class Store implements Journal {
  entry: Entry | null = null
  latency = 5
  refusal: string | null = null
  saves = 0
  #clock = 0
  #queue: Promise<unknown> = Promise.resolve()

  #answer<Answer>(work: () => Answer): Promise<Answer> {
    const answer = this.#queue.then(async () => {
      await wait(this.latency)
      if (this.refusal) throw new Error(this.refusal)
      return work()
    })
    this.#queue = answer.catch(() => {})
    return answer
  }

  #write(change: Partial<Entry>): Entry {
    this.#clock += 1
    const updated_at = new Date(this.#clock).toISOString()
    const unwritten = { id: 'day', entry_date: DAY, content: null, word_count: 0, is_finished: false, deleted_at: null }
    this.entry = { ...unwritten, ...this.entry, ...change, updated_at, sync_status: 'dirty' }
    return this.entry
  }

  /** As another device does it. */
  writeElsewhere(words: string): Entry {
    return this.#write({ content: JSON.stringify([paragraph(words)]) })
  }

  addElsewhere(words: string): void {
    this.#write({ content: JSON.stringify([...JSON.parse(this.entry?.content ?? '[]'), paragraph(words)]) })
  }

  save = (_day: string, content: string, grownFrom: string | null) =>
    this.#answer(() => {
      this.saves += 1
      const text: EntryBlock[] = JSON.parse(content)
      if (grownFrom !== (this.entry?.updated_at ?? null)) throw new Error(ENTRY_CHANGED)
      if (this.entry?.is_finished && content !== this.entry.content)
        throw new Error('Reopen this entry before editing it')
      if (text.some(({ props }) => props?.url === FOREIGN)) throw new Error(IMAGE_REFUSALS.foreign)
      if (!this.entry && wordsOf(text) === '') return null
      return this.#write({ content })
    })
  read = () => this.#answer(() => this.entry)
  setFinished = (_id: string, _day: string, is_finished: boolean, updatedAt?: string) =>
    this.#answer(() => {
      if (updatedAt && updatedAt !== this.entry?.updated_at) throw new Error(ENTRY_CHANGED)
      return this.#write({ is_finished })
    })
  delete = () =>
    this.#answer(() => {
      this.entry = null
    })
  importImage: Journal['importImage'] = ({ entryId, blockId, originalName: name }) =>
    this.#answer(() => {
      const text: EntryBlock[] = JSON.parse(this.entry?.content ?? '[]')
      const block = text.find(({ id }) => id === blockId)
      if (!block || this.entry?.is_finished) throw new Error('This journal entry cannot accept images')
      block.props = { ...block.props, name, url: UPLOADED, showPreview: true }
      this.#write({ content: JSON.stringify(text) })
      return { id: UPLOADED, entryId, url: UPLOADED, name, mimeType: 'image/png', width: 1, height: 1, bytes: 1 }
    })

  get words(): string {
    return wordsOf(JSON.parse(this.entry?.content ?? '[]'))
  }
}

/** A page with its editor, which is made anew for each edition of the text. */
class Page implements DayView {
  refusals: string[] = []
  #edition = 0
  #text: EntryBlock[] = []
  #isClosed = false
  readonly #leave: () => void

  constructor(readonly day: Autosave) {
    this.#leave = day.enter(this)
  }

  get #editor(): EntryBlock[] {
    if (this.#edition !== this.day.state.edition) this.#text = this.day.text
    this.#edition = this.day.state.edition
    return this.#text
  }
  get words(): string {
    return wordsOf(this.#editor)
  }
  get isWritable(): boolean {
    return this.day.state.writer === this
  }

  #change(text: EntryBlock[]): void {
    this.#text = text
    if (!this.#isClosed) this.day.write(text, this, this.#edition)
  }
  type(words: string): void {
    this.#change([...this.#editor, paragraph(words)])
  }
  /** The same paragraph in other words. */
  correct(words: string): void {
    void this.#editor
    this.#change([{ ...paragraph(words), id: 'corrected' }])
  }
  clear(): void {
    void this.#editor
    this.#change([])
  }
  paste(url: string, id = 'image'): void {
    this.#change([...this.#editor, { id, type: 'image', props: { url }, children: [] }])
  }
  /** The empty block goes again when its image does not come. */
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
  takeText(text: EntryBlock[]): boolean {
    this.#change(text)
    return true
  }
  removeImages(ids: string[]): void {
    this.#change(this.#text.filter(({ id }) => !ids.includes(id ?? '')))
  }
  imagesRefused(reason: string): void {
    this.refusals.push(reason)
  }
  close(): void {
    this.#isClosed = true
    this.#leave()
  }
}

function open(store = new Store()) {
  const day = new Autosave(DAY, store)
  const page = new Page(day)
  day.take(store.entry)
  return { store, day, page }
}

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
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

type Story = (scene: ReturnType<typeof open>) => unknown

const STORIES: [name: string, story: Story, ending: string][] = [
  [
    'typing on while a save is under way',
    async ({ store, page }) => {
      store.latency = 2000
      page.type('one')
      await pass(900)
      page.type('two')
    },
    'one two',
  ],
  [
    'a save whose answer never comes',
    async ({ store, page }) => {
      const { save } = store
      store.save = () => new Promise(() => {})
      page.type('one')
      await pass(900)
      store.save = save
      page.type('two')
    },
    'one two',
  ],
  [
    'closing while the second of two slow saves is under way',
    async ({ store, day, page }) => {
      store.latency = 1500
      page.type('one')
      await pass(900)
      page.type('two')
      await pass(1500)
      await Promise.all([day.flush().then(() => expect(store.words).toBe('one two')), pass(6000)])
    },
    'one two',
  ],
  [
    'a save that fails, and no letter after it until the page closes',
    async ({ store, day, page }) => {
      store.refusal = 'disk full'
      page.type('one')
      await pass(900)
      expect(day.state.failure).toBe('disk full')
      store.refusal = null
      page.close()
    },
    'one',
  ],
  [
    'a change made elsewhere while a save is failing',
    async ({ store, day, page }) => {
      store.refusal = 'disk full'
      page.type('one')
      await pass(900)
      day.take(store.writeElsewhere('theirs'))
      expect(page.words).toBe('one')
      store.refusal = null
      page.type('two')
    },
    'one two theirs',
  ],
  [
    'a change made elsewhere, on a page at rest',
    async ({ store, day, page }) => {
      page.type('one')
      await pass(900)
      day.take(store.writeElsewhere('theirs'))
      await pass(20)
      page.type('two')
    },
    'theirs two',
  ],
  [
    'typing on for minutes while other devices write the same day',
    async ({ store, page }) => {
      page.type('one')
      await pass(900)
      for (const letter of 'abcdefgh') {
        page.type(letter)
        await pass(700)
        if (letter === 'c') store.addElsewhere('theirs')
        if (letter === 'e') store.addElsewhere('more')
      }
    },
    'one a b c d e f g h theirs more',
  ],
  [
    'an own correction that was saved without an answer',
    async ({ store, page }) => {
      const { save } = store
      page.correct('one')
      await pass(900)
      store.save = async (...draft) => save(...draft).then(() => new Promise(() => {}))
      page.correct('two')
      await pass(900)
      store.save = save
      page.correct('three')
    },
    'three',
  ],
  [
    'an old answer that arrives after the save',
    async ({ store, day, page }) => {
      const before = store.writeElsewhere('before')
      day.take(before)
      await pass(20)
      page.type('one')
      await pass(900)
      day.take(before)
      expect(page.words).toBe('before one')
    },
    'before one',
  ],
  [
    'the first save makes the entry while the writing goes on',
    async ({ store, day, page }) => {
      page.type('one')
      await pass(806)
      page.type('two')
      day.take(store.entry)
    },
    'one two',
  ],
  [
    'a lock in the middle of a word, and the letters after it',
    async ({ store, day, page }) => {
      page.type('one')
      const saved = day.flush()
      await pass(10)
      await saved
      store.refusal = 'Not authenticated'
      page.type('two')
      page.close()
      await pass(1000)
      expect(day.isDone).toBe(false)
      store.refusal = null
      expect(new Page(day).words).toBe('one two')
    },
    'one two',
  ],
  [
    'finishing within the pause after the last word',
    async ({ store, day, page }) => {
      page.type('one')
      await Promise.all([day.finish(), pass(20)])
      expect(store.entry?.is_finished).toBe(true)
      expect(page.isWritable).toBe(false)
    },
    'one',
  ],
  [
    'finishing while another device adds words, which come onto the page first',
    async ({ store, day, page }) => {
      page.type('one')
      const finished = day.finish()
      await pass(7) // saved, and not yet finished
      store.addElsewhere('two')
      await Promise.all([finished, pass(50)])
      expect(store.entry?.is_finished).toBe(true)
      expect(page.words).toBe('one two')
    },
    'one two',
  ],
  [
    'finishing that fails',
    async ({ store, day, page }) => {
      store.setFinished = () => Promise.reject(new Error('no'))
      page.type('one')
      await Promise.all([expect(day.finish()).rejects.toThrow('no'), pass(20)])
      page.type('two')
    },
    'one two',
  ],
  [
    'writing on while the day is finished elsewhere, which opens it again',
    async ({ store, day, page }) => {
      page.type('one')
      await pass(900)
      page.type('two')
      await Promise.all([store.setFinished('day', DAY, true), pass(900)])
      day.take(store.entry)
      expect(store.entry?.is_finished).toBe(false)
      expect(day.state.writer).toBe(page)
    },
    'one two',
  ],
  [
    'a slow deletion within the pause after the last word',
    async ({ store, day, page }) => {
      page.type('one')
      await pass(900)
      store.latency = 2000
      page.type('two')
      await Promise.all([day.delete(), pass(3000)])
      page.close()
    },
    '',
  ],
  [
    'deleting while a save is under way that will be refused for an image, and tried again without it',
    async ({ store, day, page }) => {
      page.type('one')
      await pass(900)
      store.latency = 500
      page.paste(FOREIGN)
      await pass(900)
      await Promise.all([day.delete(), pass(3000)])
      page.close()
    },
    '',
  ],
  [
    'deleting that fails',
    async ({ store, day, page }) => {
      page.type('one')
      await pass(900)
      store.delete = () => Promise.reject(new Error('no'))
      page.type('two')
      await Promise.all([expect(day.delete()).rejects.toThrow('no'), pass(20)])
    },
    'one two',
  ],
  [
    'deleting while one image is on its way and the next one follows',
    async ({ store, day, page }) => {
      page.type('one')
      await pass(900)
      store.latency = 300
      void page.upload()
      await pass(100)
      const deletion = day.delete()
      await pass(400)
      void page.upload()
      await Promise.all([deletion, pass(2000)])
      expect(page.words).toBe('')
    },
    '',
  ],
  [
    'typing while an image is on its way',
    async ({ store, page }) => {
      store.latency = 600
      const upload = page.upload()
      await pass(700)
      page.type('one')
      await pass(3000)
      await upload
      page.type('two')
    },
    `[${UPLOADED}] one two`,
  ],
  [
    'leaving while an image is on its way, with a save that does not know it yet',
    async ({ store, page }) => {
      store.latency = 600
      void page.upload()
      await pass(700)
      page.type('one')
      page.close()
    },
    `[${UPLOADED}] one`,
  ],
  [
    'coming back while an image is on its way, and writing on at once',
    async ({ store, day, page }) => {
      page.type('one')
      await pass(900)
      const { importImage } = store
      store.importImage = (image) => wait(3000).then(() => importImage(image))
      void page.upload()
      await pass(100)
      page.close()
      await pass(50)
      const again = new Page(day)
      await pass(50)
      again.type('two')
      await pass(2900)
      expect(again.words).toBe(`one [${UPLOADED}] two`)
      again.type('three')
    },
    `one [${UPLOADED}] two three`,
  ],
  [
    'closing the window while an image is on its way',
    async ({ store, day, page }) => {
      store.latency = 600
      void page.upload()
      await pass(100)
      await Promise.all([day.flush().then(() => expect(store.words).toBe(`[${UPLOADED}]`)), pass(3000)])
    },
    `[${UPLOADED}]`,
  ],
  [
    'finishing while an image is on its way',
    async ({ store, day, page }) => {
      store.latency = 100
      await Promise.all([page.upload(), day.finish(), pass(3000)])
      expect(store.entry?.is_finished).toBe(true)
    },
    `[${UPLOADED}]`,
  ],
  [
    'taking a photo out as soon as it is there, and leaving',
    async ({ page }) => {
      page.type('one')
      await Promise.all([page.upload(), pass(20)])
      page.removeImages(['upload'])
      page.close()
    },
    'one',
  ],
  [
    'taking a photo out that has just come, and typing on',
    async ({ page }) => {
      await Promise.all([page.upload(), pass(20)])
      for (const letter of 'abcdefgh') {
        page.type(letter)
        if (letter === 'b') page.removeImages(['upload'])
        await pass(700)
      }
    },
    'a b c d e f g h',
  ],
  [
    'taking a photo out while it is on its way',
    async ({ store, page }) => {
      page.type('one')
      store.latency = 300
      void page.upload()
      await pass(450)
      page.removeImages(['upload'])
    },
    'one',
  ],
  [
    'pasting an image from elsewhere, and typing on',
    async ({ page }) => {
      page.type('one')
      await pass(900)
      page.paste(FOREIGN)
      await pass(400)
      page.type('two')
      await pass(805)
      page.type('three')
      await pass(20)
      expect(page.refusals).toEqual([IMAGE_REFUSALS.foreign])
    },
    'one two three',
  ],
  [
    'pasting an image from elsewhere beside one that was just added',
    async ({ page }) => {
      await Promise.all([page.upload(), pass(20)])
      page.paste(FOREIGN)
    },
    `[${UPLOADED}]`,
  ],
  [
    'pasting an image from elsewhere, and leaving at once',
    async ({ page }) => {
      page.type('one')
      page.paste(FOREIGN)
      page.close()
    },
    'one',
  ],
  [
    'the same day in a dialog over its page',
    async ({ store, day, page }) => {
      page.type('one')
      store.latency = 100
      const dialog = new Page(day)
      expect(dialog.isWritable).toBe(false)
      await pass(200)
      expect([page.isWritable, dialog.isWritable]).toEqual([false, true])
      page.type('lost in the page below')
      dialog.type('two')
      dialog.close()
      expect(page.isWritable).toBe(false)
      await pass(200)
      expect([page.isWritable, page.words]).toEqual([true, 'one two'])
      page.type('three')
    },
    'one two three',
  ],
  [
    'a word typed and taken back on an unwritten day',
    async ({ page }) => {
      page.type('one')
      page.clear()
    },
    '',
  ],
]

describe('nothing is lost, and nothing comes back', () => {
  test.each(STORIES)('%s', async (_name, story, ending) => {
    const scene = open()
    await story(scene)
    await pass(10_000)
    expect(scene.store.words).toBe(ending)
    expect(wordsOf(scene.day.text)).toBe(ending)
    expect(scene.day.state).toMatchObject({ isSettled: true, failure: null })
  })
})

test('someone who writes on without a pause is saved every five seconds, someone who rests after 800 ms', async () => {
  const { store, page } = open()
  for (let letter = 0; letter < 120; letter++) {
    page.type(`${letter}`)
    await pass(100)
  }
  expect(store.saves).toBe(2)
  await pass(706)
  expect(store.saves).toBe(3)
})

test('a busy browser, whose timers wait as long as letters come, puts off no save', async () => {
  const { store, page } = open()
  const start = performance.now()
  const clock = vi.spyOn(performance, 'now')
  onTestFinished(() => clock.mockRestore())
  for (let letter = 0; letter < 120; letter++) {
    clock.mockReturnValue(start + letter * 100)
    page.type(`${letter}`)
  }
  await pass(20)
  expect(store.saves).toBeGreaterThan(1)
})

test.each(['[{', '{"pages":[]}'])(
  'a day whose text cannot be read, such as %s, is never written over',
  async (content) => {
    const store = new Store()
    store.writeElsewhere('whole')
    const whole = store.entry as Entry
    const { day, page } = open(Object.assign(new Store(), { entry: { ...whole, content } }))
    expect(day.state.isUnreadable).toBe(true)
    page.close()
    await pass(1000)
    expect((day.journal as Store).saves).toBe(0)
    const mended = { ...whole, updated_at: new Date().toISOString() }
    Object.assign(day.journal, { entry: mended })
    day.take(mended)
    await pass(20)
    expect(day.state.isUnreadable).toBe(false)
    expect(wordsOf(day.text)).toBe('whole')
  },
)
