/**
 * One day's text on its way from the editor into the journal. Whoever shows the day, saves it, finishes it, deletes it or
 * adds an image to it goes through here, so that no word is lost, none replaces a newer one, and none comes back.
 *
 *     write ──▶ unsaved ──▶ saving ──▶ settled
 *                  ▲           │
 *                  └─ failed ◀─┘
 *
 * Text leaves "unsaved" 800 ms after the last change, and at once before the day closes, locks, is finished or gets an
 * image.
 *
 * Others write too: another device, or another place in this window. So each save names the version that its text grew
 * from, and the journal refuses it when there is a newer one. Then both texts become one, in the journal as on the page.
 */

import type { ImportedImageAttachment, ImportImageAttachmentInput } from '#shared/attachments.ts'
import type { DayKey } from '#shared/day-key.ts'
import { ENTRY_CHANGED, type Entry } from '#shared/entries.ts'
import { type EntryBlock, isTextEmpty, readBlocks, walkBlocks } from '#shared/entry-document.ts'
import { isImageRefusal } from '#shared/entry-images.ts'
import { joinTexts } from '#shared/join-texts.ts'
import { hasWrittenContent } from './written-content.ts'

const PAUSE_MS = 800
/** For those who write on without a pause. */
const LONGEST_WAIT_MS = 5000

/** What a day asks of the journal, which answers requests in the order in which they were sent. */
export interface Journal {
  /** `grownFrom` is the entry's `updated_at`, or null where there was none. Null when an empty text created no entry. */
  save(day: DayKey, content: string, grownFrom: string | null): Promise<Entry | null>
  read(day: DayKey): Promise<Entry | null>
  /** Finishes only the version that `updatedAt` names. */
  setFinished(entryId: string, day: DayKey, isFinished: boolean, updatedAt?: string): Promise<unknown>
  delete(entryId: string, day: DayKey): Promise<unknown>
  importImage(image: ImportImageAttachmentInput): Promise<ImportedImageAttachment>
}

/** A place that shows the day: its page, or a dialog over it. */
export interface DayView {
  /** Shows another text without disturbing who writes in it. False when it can't. */
  takeText(text: EntryBlock[]): boolean
  /** Takes these image blocks out of the editor, without disturbing who writes in it. */
  removeImages(blockIds: string[]): void
  imagesRefused(reason: string): void
}

export interface DayState {
  /** The entry as the journal knows it: null for an unwritten day, undefined until the first answer. */
  entry: Entry | null | undefined
  /** Changes when the text is another one than the editor's: then a new editor has to start from `text`. */
  edition: number
  /** The one view that may change the text now. */
  writer: DayView | null
  hasWritten: boolean
  /** Everything is in the journal, and nothing is on its way there. */
  isSettled: boolean
  /** Why the text could not be saved. It is kept, and saved with the next occasion. */
  failure: string | null
  /** The stored text can't be read, so there is nothing to write on. */
  isUnreadable: boolean
}

export class Autosave {
  #text: EntryBlock[] = []
  /** The same as JSON, which is what the journal stores. */
  #content = '[]'
  #edition = 0
  #entry: Entry | null | undefined
  /** What the journal answered when it last read or saved this text: what both have in common. */
  #storedContent: string | null = null
  /** Texts that are on their way. One of them can have arrived although its answer never came. */
  #sent: string[] = []
  #isReading = false
  #isUnreadable = false

  #unsavedSince: number | null = null
  #timer: ReturnType<typeof setTimeout> | undefined
  #lastSave: Promise<Entry | null> = Promise.resolve(null)
  #saves = 0
  #isSaving = false
  #failure: string | null = null

  #isFinishing = false
  #deletion: Promise<void> | null = null
  readonly #uploads = new Set<Promise<unknown>>()
  /** The addresses of images that came into the journal from here. */
  readonly #imported = new Set<unknown>()

  /** The last one opened is in front. */
  #views: DayView[] = []
  #writer: DayView | null = null
  #isAheadOfOtherEditors = false

  #isDiscarded = false
  readonly #listeners = new Set<() => void>()
  #state: DayState

  constructor(
    readonly day: DayKey,
    readonly journal: Journal,
  ) {
    this.#state = this.#readState()
  }

  get state(): DayState {
    return this.#state
  }

  /** What a new editor starts with. */
  get text(): EntryBlock[] {
    return this.#text
  }

  /** Nobody shows the day, and nothing of it would be lost; or its journal is gone. */
  get isDone(): boolean {
    return this.#isDiscarded || (this.#views.length === 0 && !this.#isBusy)
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Answers how the view leaves again. */
  enter(view: DayView): () => void {
    this.#views.push(view)
    this.#isAheadOfOtherEditors = false
    void this.#handOver()
    return () => {
      this.#views = this.#views.filter((other) => other !== view)
      void this.#handOver()
    }
  }

  /**
   * The view in front writes, but only once the words of the one before it are in the journal. Images on their way don't
   * hold it up: whoever comes back to a day with large photographs goes on writing at once.
   */
  async #handOver(): Promise<void> {
    if (this.#isBusy) {
      const save = this.#views.length > 0 ? this.saveText() : this.flush()
      await save.catch(() => {}) // the text is kept, and its failure shown
    }
    const next = this.#views.at(-1) ?? null
    if (next !== this.#writer && this.#isAheadOfOtherEditors) this.#startEdition()
    this.#writer = next
    this.#changed()
    this.#tell() // also of a day that nobody shows any more
  }

  /** What somebody read of the day. It may be older than what is here, so another version only makes this look by itself. */
  take(entry: Entry | null): void {
    if (this.#entry === undefined) {
      this.#entry = entry
      this.#load(entry?.content ?? null)
      this.#changed()
    } else if (entry?.updated_at !== this.#entry?.updated_at) void this.#lookAgain()
  }

  /** On a day at rest. A save that is on its way finds out by itself. */
  async #lookAgain(): Promise<void> {
    if (this.#isBusy || this.#isReading) return
    this.#isReading = true
    const saves = this.#saves
    const stored = await this.journal.read(this.day).catch(() => undefined)
    this.#isReading = false
    if (stored !== undefined && saves === this.#saves && !this.#isBusy) this.#meet(stored)
    this.#changed()
  }

  /** Takes over what the journal holds now, and goes on with both texts in one. */
  #meet(stored: Entry | null): void {
    const joined = this.#joinWith(stored)
    this.#entry = stored
    this.#storedContent = stored?.content ?? null
    if (joined === null) this.#load(this.#storedContent)
    else {
      this.#isUnreadable = false
      this.#show(joined)
    }
  }

  /** Null when the stored text can't be read and nothing would be lost with this one. */
  #joinWith(stored: Entry | null): EntryBlock[] | null {
    const theirs = readBlocks(stored?.content ?? null)
    const common = this.#findCommon(stored)
    const hasChanged = !this.#isUnreadable && common !== this.#content && !(common === '[]' && isTextEmpty(this.#text))
    if (!hasChanged) return theirs
    if (theirs === null) throw new Error('The saved content of this entry is invalid')
    return joinTexts(readBlocks(common), this.#text, theirs)
  }

  /** A text that was sent from here is no stranger, also when nobody confirmed it. */
  #findCommon(stored: Entry | null): string {
    const content = stored?.content ?? '[]'
    return this.#sent.includes(content) ? content : (this.#storedContent ?? '[]')
  }

  #show(text: EntryBlock[]): void {
    const content = JSON.stringify(text)
    if (content === this.#content) return
    this.#setText(text, content)
    if (!this.#readState().writer?.takeText(text)) this.#startEdition()
  }

  #load(content: string | null): void {
    const text = readBlocks(content)
    this.#isUnreadable = text === null
    this.#storedContent = content
    this.#setText(text ?? [])
    this.#startEdition()
  }

  /**
   * The editor's whole text after a change; answers whether it is another one. An editor whose text has been replaced has
   * nothing more to say.
   */
  write(text: EntryBlock[], view: DayView, edition: number): boolean {
    if (view !== this.#writer || edition !== this.#edition || this.#entry?.is_finished) return false
    const content = JSON.stringify(text)
    if (content === this.#content) return false
    this.#setText(text, content)
    this.#saveSoon()
    return true
  }

  #setText(text: EntryBlock[], content = JSON.stringify(text)): void {
    this.#text = text
    this.#content = content
    this.#isAheadOfOtherEditors = true
  }

  #startEdition(): void {
    this.#edition += 1
    this.#isAheadOfOtherEditors = false
  }

  #saveSoon(): void {
    const now = performance.now()
    this.#unsavedSince ??= now
    clearTimeout(this.#timer)
    if (this.#deletion === null) {
      const wait = Math.min(PAUSE_MS, this.#unsavedSince + LONGEST_WAIT_MS - now)
      if (wait > 0) this.#timer = setTimeout(() => this.#saveInBackground(), wait)
      else this.#saveInBackground() // a busy browser lets timers wait as long as letters come
    }
    this.#changed()
  }

  #saveInBackground(): void {
    this.#save().catch(() => {}) // shown by the state
  }

  /**
   * Sends the whole text at once, without waiting for an earlier save: a lost answer must not hold up all later ones. A
   * save that was overtaken ends as the later one does.
   */
  #save(): Promise<Entry | null> {
    clearTimeout(this.#timer)
    if (this.#isDiscarded) return Promise.resolve(null)
    this.#unsavedSince = null
    this.#isSaving = true
    this.#saves += 1
    const number = this.#saves
    const isLast = () => number === this.#saves
    const content = this.#content
    this.#sent.push(content)
    this.#lastSave = this.journal.save(this.day, content, this.#entry?.updated_at ?? null).then(
      (entry) => {
        this.#sent = this.#sent.slice(this.#sent.indexOf(content) + 1) // answers come in the order of the questions
        this.#entry = entry
        this.#storedContent = entry?.content ?? null
        return isLast() ? this.#saved(entry) : this.#lastSave
      },
      (error) => (isLast() ? this.#refused(error, isLast) : this.#lastSave),
    )
    this.#changed()
    return this.#lastSave
  }

  #saved(entry: Entry | null): Entry | null {
    this.#isSaving = false
    this.#failure = null
    this.#changed()
    return entry
  }

  /** Somebody else has written the day. If it was finished there, what this page adds opens it again. */
  async #joinAndSave(isLast: () => boolean): Promise<Entry | null> {
    let stored = await this.journal.read(this.day)
    const hasNews = () => JSON.stringify(this.#joinWith(stored)) !== (stored?.content ?? '[]')
    if (isLast() && stored?.is_finished && hasNews()) {
      await this.journal.setFinished(stored.id, this.day, false)
      stored = await this.journal.read(this.day)
    }
    if (!isLast()) return this.#lastSave
    this.#meet(stored)
    return this.#content === (stored?.content ?? '[]') ? this.#saved(stored) : this.#save()
  }

  #refused(error: Error, isLast: () => boolean): Promise<Entry | null> {
    if (error.message === ENTRY_CHANGED) {
      return this.#joinAndSave(isLast).catch((failure) => (isLast() ? this.#refused(failure, isLast) : this.#lastSave))
    }
    const strange = isImageRefusal(error.message) ? this.#findStrangeImages() : new Set<EntryBlock>()
    if (strange.size > 0) {
      this.#setText(withoutImages(this.#text, strange))
      this.#writer?.removeImages([...strange].map(({ id }) => id ?? ''))
      this.#writer?.imagesRefused(error.message)
      return this.#save()
    }
    this.#isSaving = false
    this.#failure = error.message
    this.#changed()
    throw error
  }

  /** The images that can be what the journal refuses: those it does not hold yet. Placeholders have no address. */
  #findStrangeImages(): Set<EntryBlock> {
    const known = new Set([...imagesOf(readBlocks(this.#storedContent) ?? [])].map(({ props }) => props?.url))
    const isStrange = (url: unknown) => Boolean(url) && !known.has(url) && !this.#imported.has(url)
    return new Set([...imagesOf(this.#text)].filter(({ props }) => isStrange(props?.url)))
  }

  /** For everything after which nobody may be there any more to save. Fails when the text is not in the journal. */
  async flush(): Promise<void> {
    if (this.#uploads.size > 0) {
      // Images on their way would be lost with the page, and leave their empty places behind.
      await this.saveText().catch(() => {})
      await this.#uploadsEnd()
    }
    await this.saveText()
  }

  /** For leaving the page, which images on their way outlive. */
  async saveText(): Promise<void> {
    await this.#deletion?.catch(() => {})
    if (this.#unsavedSince === null && this.#isSaving) await this.#lastSave.catch(() => {})
    if (this.#unsavedSince !== null || this.#failure !== null) await this.#save()
  }

  /** For what needs the entry as it stands. */
  async saveNow(): Promise<Entry> {
    const entry = await this.#save()
    if (!entry) throw new Error('The journal entry could not be saved.')
    return entry
  }

  async finish(): Promise<void> {
    this.#isFinishing = true
    this.#changed()
    try {
      await this.#uploadsEnd() // a finished entry takes no images
      await this.#finishWhatIsShown()
    } finally {
      this.#isFinishing = false
      this.#changed()
    }
  }

  /** When the day is written elsewhere at this moment, the save that follows brings those words onto the page. */
  async #finishWhatIsShown(): Promise<void> {
    const entry = await this.saveNow()
    await this.#setFinished(entry, true).catch((error) => {
      if (error.message !== ENTRY_CHANGED) throw error
      return this.#finishWhatIsShown()
    })
  }

  async reopen(): Promise<void> {
    if (!this.#entry) return
    await this.#setFinished(this.#entry, false)
    // What could not be saved because the day had been finished elsewhere.
    if (this.#failure !== null) this.#saveInBackground()
  }

  async #setFinished(entry: Entry, isFinished: boolean): Promise<void> {
    await this.journal.setFinished(entry.id, this.day, isFinished, isFinished ? entry.updated_at : undefined)
    this.#entry = { ...entry, is_finished: isFinished }
    this.#changed()
  }

  /** A save that came after the deletion would bring the day back. */
  delete(): Promise<void> {
    clearTimeout(this.#timer)
    this.#deletion ??= this.#delete().finally(() => {
      this.#deletion = null
      if (this.#unsavedSince !== null || this.#failure !== null) this.#saveInBackground()
      this.#changed()
    })
    this.#changed()
    return this.#deletion
  }

  async #delete(): Promise<void> {
    await this.#lastSave.catch(() => {})
    if (!this.#entry) return
    await this.journal.delete(this.#entry.id, this.day)
    this.#unsavedSince = null
    this.#failure = null
    this.#entry = null
    this.#load(null)
  }

  /** The journal that this was written for is gone. From now on nothing is saved, whatever was still under way. */
  discard(): void {
    this.#isDiscarded = true
    this.#changed()
    this.#tell()
  }

  /** Brings a file into the journal, as the image of a block that is waiting for it. The view may have been left since. */
  async addImage(file: File, blockId: string, view: DayView): Promise<ImportedImageAttachment> {
    if (this.#entry?.is_finished) throw new Error('Finished entries cannot accept images.')
    if (!this.#holdsImage(blockId) || this.#deletion !== null) {
      throw new Error('The journal entry could not be saved before adding the image.')
    }
    const upload = this.#upload(file, blockId, view)
    this.#uploads.add(upload)
    this.#changed()
    try {
      return await upload
    } finally {
      this.#uploads.delete(upload)
      this.#changed()
    }
  }

  #holdsImage(blockId: string): boolean {
    return [...imagesOf(this.#text)].some(({ id }) => id === blockId)
  }

  async #upload(file: File, blockId: string, view: DayView): Promise<ImportedImageAttachment> {
    const { id: entryId } = await this.saveNow() // the journal adds images only to blocks that it holds
    const bytes = new Uint8Array(await file.arrayBuffer())
    const source = { entryId, blockId, originalName: file.name, declaredMimeType: file.type, bytes }
    const image = await this.journal.importImage(source).finally(() => bytes.fill(0))
    const { name, url } = image
    const props = { name, url, showPreview: true }
    // The journal has put the image into its own text. Whoever takes it out here knows it, and a join must not bring it back.
    this.#storedContent = JSON.stringify(withProps(readBlocks(this.#storedContent) ?? [], blockId, props))
    if (this.#holdsImage(blockId)) {
      // A save from here without the image would take it out again, also when the editor that asked for it is gone.
      this.#imported.add(url)
      const text = withProps(this.#text, blockId, props)
      if (view === this.#writer) this.#setText(text)
      else this.#show(text)
      this.#saveSoon()
    }
    return image
  }

  /** Pasted images follow one another, the next one a moment after the last. */
  async #uploadsEnd(): Promise<void> {
    while (this.#uploads.size > 0) {
      await Promise.allSettled(this.#uploads)
      await new Promise((resolve) => setTimeout(resolve))
    }
  }

  get #isBusy(): boolean {
    return (
      this.#unsavedSince !== null ||
      this.#isSaving ||
      this.#failure !== null ||
      this.#isFinishing ||
      this.#deletion !== null ||
      this.#uploads.size > 0
    )
  }

  #readState(): DayState {
    const isHeld =
      this.#isDiscarded ||
      this.#entry === undefined ||
      this.#entry?.is_finished ||
      this.#isFinishing ||
      this.#deletion !== null
    return {
      entry: this.#entry,
      edition: this.#edition,
      writer: isHeld ? null : this.#writer,
      hasWritten: hasWrittenContent(this.#text),
      isSettled: !this.#isBusy,
      failure: this.#failure,
      isUnreadable: this.#isUnreadable,
    }
  }

  /** Most letters change nothing that a screen shows. */
  #changed(): void {
    const before = this.#state
    const now = this.#readState()
    if ((Object.keys(now) as (keyof DayState)[]).every((key) => now[key] === before[key])) return
    this.#state = now
    this.#tell()
  }

  #tell(): void {
    for (const listener of [...this.#listeners]) listener()
  }
}

function* imagesOf(text: EntryBlock[]): Generator<EntryBlock> {
  for (const block of walkBlocks(text)) if (block.type === 'image') yield block
}

/** What is indented under an image stays. */
function withoutImages(text: EntryBlock[], images: Set<EntryBlock>): EntryBlock[] {
  return text.flatMap((block) => {
    const children = withoutImages(block.children ?? [], images)
    return images.has(block) ? children : [{ ...block, children }]
  })
}

function withProps(text: EntryBlock[], blockId: string, props: EntryBlock['props']): EntryBlock[] {
  return text.map((block) =>
    block.id === blockId
      ? { ...block, props: { ...block.props, ...props } }
      : { ...block, children: withProps(block.children ?? [], blockId, props) },
  )
}
