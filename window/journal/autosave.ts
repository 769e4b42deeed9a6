/**
 * Saves the text of one day. Every view that shows the day, and every action that saves, finishes or deletes it or adds
 * an image, uses the same `Autosave`. This way no typed word is lost, no newer text is overwritten, and no deleted text
 * comes back.
 *
 *     write ──▶ unsaved ──▶ saving ──▶ settled
 *                  ▲           │
 *                  └─ failed ◀─┘
 *
 * Changes are saved 800 ms after the last keystroke. They are saved immediately before the day closes, the journal
 * locks, the day is finished or an image is added.
 *
 * The day can also be changed elsewhere, for example on another device. Each save therefore names the version that its
 * text is based on. If the journal has a newer version, it rejects the save. `Autosave` then merges both texts, shows
 * the result and saves it.
 */

import type { ImportedImageAttachment, ImportImageAttachmentInput } from '#shared/attachments.ts'
import type { DayKey } from '#shared/day-key.ts'
import { ENTRY_CHANGED, type Entry } from '#shared/entries.ts'
import { areBlocksEmpty, type EntryBlock, parseEntryBlocks, walkBlocks } from '#shared/entry-document.ts'
import { isImageRefusal } from '#shared/entry-images.ts'
import { mergeTexts } from '#shared/merge-texts.ts'
import { hasWrittenContent } from './written-content.ts'

const AUTOSAVE_DELAY_MS = 800
/** The longest time that changes stay unsaved while the user types without a pause. */
const MAX_AUTOSAVE_DELAY_MS = 5000

/** The requests that a day sends to the journal. Responses must arrive in the order of the requests. */
export interface Journal {
  /**
   * `baseUpdatedAt` is the `updated_at` of the entry that the text is based on, or null if there was none. Returns null
   * if the text is empty and no entry exists, since none is created then.
   */
  save(day: DayKey, content: string, baseUpdatedAt: string | null): Promise<Entry | null>
  read(day: DayKey): Promise<Entry | null>
  /** With `updatedAt`, rejects if the entry has been changed since that version. */
  setFinished(entryId: string, day: DayKey, isFinished: boolean, updatedAt?: string): Promise<unknown>
  delete(entryId: string, day: DayKey): Promise<unknown>
  importImage(image: ImportImageAttachmentInput): Promise<ImportedImageAttachment>
}

/** A view that shows the day: its page, or a dialog over another page. */
export interface DayView {
  /** Replaces the text in the editor and keeps the cursor in place. Returns false if the editor can't do that. */
  replaceText(text: EntryBlock[]): boolean
  /** Removes these image blocks from the editor and keeps the cursor in place. */
  removeImages(blockIds: string[]): void
  showImageError(reason: string): void
}

export interface DayState {
  /** The stored entry. Null if the day has none, undefined until it has been read. */
  entry: Entry | null | undefined
  /**
   * Changes when the open editor can't take over a new text. Use it as the editor's `key`, so that a new editor starts
   * with `Autosave.text`.
   */
  editorKey: number
  /** The only view that may change the text at the moment, or null if none may. */
  editableView: DayView | null
  hasWrittenContent: boolean
  /** Whether everything is saved and no save, upload, finishing or deletion is running. */
  isSettled: boolean
  /** Why the last save failed, or null. The text is kept, and the next change or call of `saveText` tries again. */
  failure: string | null
  /** Whether the stored text is invalid. The page then shows an error instead of the editor. */
  isUnreadable: boolean
}

export class Autosave {
  #text: EntryBlock[] = []
  /** `#text` as JSON, the format in which the journal stores it. */
  #content = '[]'
  #editorKey = 0
  #entry: Entry | null | undefined
  /** The content that the journal returned last. It is the common base when two texts are merged. */
  #storedContent: string | null = null
  /** Contents that were sent to the journal and not confirmed yet. Any of them may have been stored nevertheless. */
  #unconfirmedContents: string[] = []
  #isReading = false
  #isUnreadable = false

  #unsavedSince: number | null = null
  #timer: ReturnType<typeof setTimeout> | undefined
  #lastSave: Promise<Entry | null> = Promise.resolve(null)
  #saveCount = 0
  #isSaving = false
  #failure: string | null = null

  #isFinishing = false
  #deletion: Promise<void> | null = null
  readonly #uploads = new Set<Promise<unknown>>()
  /** URLs of the images that were uploaded through this `Autosave`. */
  readonly #importedUrls = new Set<unknown>()

  /** In the order in which they were opened, so the last one is in front. */
  #views: DayView[] = []
  #activeView: DayView | null = null
  /** Whether the text has changed since the last view opened. The editors of the other views then show an old text. */
  #hasOutdatedEditors = false

  #isDiscarded = false
  readonly #listeners = new Set<() => void>()
  #state: DayState

  constructor(
    readonly day: DayKey,
    readonly journal: Journal,
  ) {
    this.#state = this.#computeState()
  }

  get state(): DayState {
    return this.#state
  }

  /** The current text, with which a new editor starts. */
  get text(): EntryBlock[] {
    return this.#text
  }

  /** Whether this `Autosave` can be dropped: no view shows the day and everything is saved, or it was discarded. */
  get canBeDropped(): boolean {
    return this.#isDiscarded || (this.#views.length === 0 && !this.#isBusy)
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Registers a view, which becomes the one in front. Returns a function that removes it. */
  addView(view: DayView): () => void {
    this.#views.push(view)
    this.#hasOutdatedEditors = false
    void this.#activateFrontView()
    return () => {
      this.#views = this.#views.filter((other) => other !== view)
      void this.#activateFrontView()
    }
  }

  /**
   * Lets the view in front change the text, after the text of the previous view has been saved. It doesn't wait for
   * image uploads, so a user who returns to a day with large photos can type immediately.
   */
  async #activateFrontView(): Promise<void> {
    if (this.#isBusy) {
      const save = this.#views.length > 0 ? this.saveText() : this.flush()
      await save.catch(() => {}) // the text is kept, and `state.failure` tells why
    }
    const next = this.#views.at(-1) ?? null
    if (next !== this.#activeView && this.#hasOutdatedEditors) this.#requireNewEditor()
    this.#activeView = next
    this.#updateState()
    this.#notifyListeners() // `canBeDropped` may have changed even if `state` has not
  }

  /**
   * Takes over an entry that was read elsewhere, for example by a query. If the version is different, the entry is read
   * again before it is used, since the given one may be older than the current text.
   */
  receiveEntry(entry: Entry | null): void {
    if (this.#entry === undefined) {
      this.#entry = entry
      this.#loadContent(entry?.content ?? null)
      this.#updateState()
    } else if (entry?.updated_at !== this.#entry?.updated_at) void this.#readAgain()
  }

  /**
   * Reads the entry again and merges it. Not needed while the day is busy, since the next save notices a newer version.
   */
  async #readAgain(): Promise<void> {
    if (this.#isBusy || this.#isReading) return
    this.#isReading = true
    const saveCount = this.#saveCount
    const stored = await this.journal.read(this.day).catch(() => undefined)
    this.#isReading = false
    if (stored !== undefined && saveCount === this.#saveCount && !this.#isBusy) this.#mergeStoredEntry(stored)
    this.#updateState()
  }

  /** Merges the stored text into the current one and shows the result. */
  #mergeStoredEntry(stored: Entry | null): void {
    const mergedText = this.#getMergedText(stored)
    this.#entry = stored
    this.#storedContent = stored?.content ?? null
    if (mergedText === null) this.#loadContent(this.#storedContent)
    else {
      this.#isUnreadable = false
      this.#replaceText(mergedText)
    }
  }

  /**
   * Returns the current text merged with the stored one. Returns null if the stored text can't be read and there are no
   * unsaved changes, and throws if there are.
   */
  #getMergedText(stored: Entry | null): EntryBlock[] | null {
    const storedText = parseEntryBlocks(stored?.content ?? null)
    const base = this.#findMergeBase(stored)
    const isStillEmpty = base === '[]' && areBlocksEmpty(this.#text)
    const hasOwnChanges = !this.#isUnreadable && base !== this.#content && !isStillEmpty
    if (!hasOwnChanges) return storedText
    if (storedText === null) throw new Error('The saved content of this entry is invalid')
    return mergeTexts(parseEntryBlocks(base), this.#text, storedText)
  }

  /**
   * Returns the common base for a merge: the text that the journal returned last, or the stored text itself if it was
   * sent from here. The response to that save may have been lost.
   */
  #findMergeBase(stored: Entry | null): string {
    const content = stored?.content ?? '[]'
    return this.#unconfirmedContents.includes(content) ? content : (this.#storedContent ?? '[]')
  }

  /** Replaces the text, in the open editor if possible and otherwise with a new one. */
  #replaceText(text: EntryBlock[]): void {
    const content = JSON.stringify(text)
    if (content === this.#content) return
    this.#setText(text, content)
    if (!this.#computeState().editableView?.replaceText(text)) this.#requireNewEditor()
  }

  #loadContent(content: string | null): void {
    const text = parseEntryBlocks(content)
    this.#isUnreadable = text === null
    this.#storedContent = content
    this.#setText(text ?? [])
    this.#requireNewEditor()
  }

  /**
   * Takes over the editor's whole text after a change, and returns whether it is different. Ignores an editor that may
   * not write any more or that has been replaced by a new one.
   */
  updateText(text: EntryBlock[], view: DayView, editorKey: number): boolean {
    if (view !== this.#activeView || editorKey !== this.#editorKey || this.#entry?.is_finished) return false
    const content = JSON.stringify(text)
    if (content === this.#content) return false
    this.#setText(text, content)
    this.#scheduleSave()
    return true
  }

  #setText(text: EntryBlock[], content = JSON.stringify(text)): void {
    this.#text = text
    this.#content = content
    this.#hasOutdatedEditors = true
  }

  #requireNewEditor(): void {
    this.#editorKey += 1
    this.#hasOutdatedEditors = false
  }

  #scheduleSave(): void {
    const now = performance.now()
    this.#unsavedSince ??= now
    clearTimeout(this.#timer)
    if (this.#deletion === null) {
      const wait = Math.min(AUTOSAVE_DELAY_MS, this.#unsavedSince + MAX_AUTOSAVE_DELAY_MS - now)
      if (wait > 0) this.#timer = setTimeout(() => this.#saveInBackground(), wait)
      else this.#saveInBackground() // in a busy browser, timers may not run until the user stops typing
    }
    this.#updateState()
  }

  #saveInBackground(): void {
    this.#save().catch(() => {}) // `state.failure` shows the error
  }

  /**
   * Sends the whole text immediately. It doesn't wait for an earlier save, since one lost response would then block all
   * later saves. If a later save starts before this one ends, the returned promise settles like the later one.
   */
  #save(): Promise<Entry | null> {
    clearTimeout(this.#timer)
    if (this.#isDiscarded) return Promise.resolve(null)
    this.#unsavedSince = null
    this.#isSaving = true
    this.#saveCount += 1
    const saveNumber = this.#saveCount
    const isLatestSave = () => saveNumber === this.#saveCount
    const content = this.#content
    this.#unconfirmedContents.push(content)
    this.#lastSave = this.journal.save(this.day, content, this.#entry?.updated_at ?? null).then(
      (entry) => {
        // Responses arrive in order, so all earlier contents have been answered, too.
        this.#unconfirmedContents = this.#unconfirmedContents.slice(this.#unconfirmedContents.indexOf(content) + 1)
        this.#entry = entry
        this.#storedContent = entry?.content ?? null
        return isLatestSave() ? this.#completeSave(entry) : this.#lastSave
      },
      (error) => {
        // The journal has rejected this content, so it wasn't stored. Earlier ones may still have been.
        this.#unconfirmedContents.splice(this.#unconfirmedContents.lastIndexOf(content), 1)
        return isLatestSave() ? this.#handleSaveError(error, isLatestSave) : this.#lastSave
      },
    )
    this.#updateState()
    return this.#lastSave
  }

  #completeSave(entry: Entry | null): Entry | null {
    this.#isSaving = false
    this.#failure = null
    this.#updateState()
    return entry
  }

  /**
   * Merges the text with a version that was saved elsewhere, and saves the result. If that version is finished and the
   * text here adds something to it, the entry is reopened first.
   */
  async #mergeAndSave(isLatestSave: () => boolean): Promise<Entry | null> {
    let stored = await this.journal.read(this.day)
    const hasChanges = () => JSON.stringify(this.#getMergedText(stored)) !== (stored?.content ?? '[]')
    if (isLatestSave() && stored?.is_finished && hasChanges()) {
      await this.journal.setFinished(stored.id, this.day, false)
      stored = await this.journal.read(this.day)
    }
    if (!isLatestSave()) return this.#lastSave
    this.#mergeStoredEntry(stored)
    return this.#content === (stored?.content ?? '[]') ? this.#completeSave(stored) : this.#save()
  }

  #handleSaveError(error: Error, isLatestSave: () => boolean): Promise<Entry | null> {
    if (error.message === ENTRY_CHANGED) {
      return this.#mergeAndSave(isLatestSave).catch((failure) =>
        isLatestSave() ? this.#handleSaveError(failure, isLatestSave) : this.#lastSave,
      )
    }
    const unknownImages = isImageRefusal(error.message) ? this.#findUnknownImages() : new Set<EntryBlock>()
    if (unknownImages.size > 0) {
      this.#setText(withoutImages(this.#text, unknownImages))
      this.#activeView?.removeImages([...unknownImages].map(({ id }) => id ?? ''))
      this.#activeView?.showImageError(error.message)
      return this.#save()
    }
    this.#isSaving = false
    this.#failure = error.message
    this.#updateState()
    throw error
  }

  /**
   * Returns the images that can be the reason for a rejected save: those that the journal doesn't have yet. An image
   * block without a URL only waits for its upload.
   */
  #findUnknownImages(): Set<EntryBlock> {
    const knownUrls = new Set(
      [...findImageBlocks(parseEntryBlocks(this.#storedContent) ?? [])].map(({ props }) => props?.url),
    )
    const isUnknown = (url: unknown) => Boolean(url) && !knownUrls.has(url) && !this.#importedUrls.has(url)
    return new Set([...findImageBlocks(this.#text)].filter(({ props }) => isUnknown(props?.url)))
  }

  /**
   * Saves the text and waits for all image uploads. Needed before anything after which nothing can be saved any more,
   * such as closing the window. Rejects if the text could not be saved.
   */
  async flush(): Promise<void> {
    if (this.#uploads.size > 0) {
      // Running uploads would be lost with the window and leave empty image blocks behind.
      await this.saveText().catch(() => {})
      await this.#waitForUploads()
    }
    await this.saveText()
  }

  /**
   * Saves the text but doesn't wait for image uploads, which continue after the user has left the page. Rejects if the
   * text could not be saved.
   */
  async saveText(): Promise<void> {
    await this.#deletion?.catch(() => {})
    if (this.#unsavedSince === null && this.#isSaving) await this.#lastSave.catch(() => {})
    if (this.#unsavedSince !== null || this.#failure !== null) await this.#save()
  }

  /** Saves the text, even if nothing has changed, and returns the entry. */
  async saveNow(): Promise<Entry> {
    const entry = await this.#save()
    if (!entry) throw new Error('The journal entry could not be saved.')
    return entry
  }

  async finish(): Promise<void> {
    this.#isFinishing = true
    this.#updateState()
    try {
      await this.#waitForUploads() // a finished entry accepts no images
      await this.#saveAndFinish()
    } finally {
      this.#isFinishing = false
      this.#updateState()
    }
  }

  /**
   * Saves the text and finishes exactly this version. If the entry is changed elsewhere in between, tries again: the
   * next save then merges that change and shows it on the page.
   */
  async #saveAndFinish(): Promise<void> {
    const entry = await this.saveNow()
    await this.#setFinished(entry, true).catch((error) => {
      if (error.message !== ENTRY_CHANGED) throw error
      return this.#saveAndFinish()
    })
  }

  async reopen(): Promise<void> {
    if (!this.#entry) return
    await this.#setFinished(this.#entry, false)
    // The last save may have failed because the entry had been finished elsewhere.
    if (this.#failure !== null) this.#saveInBackground()
  }

  async #setFinished(entry: Entry, isFinished: boolean): Promise<void> {
    await this.journal.setFinished(entry.id, this.day, isFinished, isFinished ? entry.updated_at : undefined)
    this.#entry = { ...entry, is_finished: isFinished }
    this.#updateState()
  }

  /** Deletes the entry. Nothing is saved until then, since a later save would restore the entry. */
  delete(): Promise<void> {
    clearTimeout(this.#timer)
    this.#deletion ??= this.#delete().finally(() => {
      this.#deletion = null
      if (this.#unsavedSince !== null || this.#failure !== null) this.#saveInBackground()
      this.#updateState()
    })
    this.#updateState()
    return this.#deletion
  }

  async #delete(): Promise<void> {
    await this.#lastSave.catch(() => {})
    if (!this.#entry) return
    await this.journal.delete(this.#entry.id, this.day)
    this.#unsavedSince = null
    this.#failure = null
    this.#entry = null
    this.#loadContent(null)
  }

  /**
   * Stops all saves, including those of running operations. Called when another user signs in, whose journal must not
   * receive this text.
   */
  discard(): void {
    this.#isDiscarded = true
    this.#updateState()
    this.#notifyListeners()
  }

  /** Uploads a file as the image of an existing block. The view may be closed in the meantime. */
  async addImage(file: File, blockId: string, view: DayView): Promise<ImportedImageAttachment> {
    if (this.#entry?.is_finished) throw new Error('Finished entries cannot accept images.')
    if (!this.#hasImageBlock(blockId) || this.#deletion !== null) {
      throw new Error('The journal entry could not be saved before adding the image.')
    }
    const upload = this.#uploadImage(file, blockId, view)
    this.#uploads.add(upload)
    this.#updateState()
    try {
      return await upload
    } finally {
      this.#uploads.delete(upload)
      this.#updateState()
    }
  }

  #hasImageBlock(blockId: string): boolean {
    return [...findImageBlocks(this.#text)].some(({ id }) => id === blockId)
  }

  async #uploadImage(file: File, blockId: string, view: DayView): Promise<ImportedImageAttachment> {
    const { id: entryId } = await this.saveNow() // the journal accepts images only for blocks that it has stored
    const bytes = new Uint8Array(await file.arrayBuffer())
    const source = { entryId, blockId, originalName: file.name, declaredMimeType: file.type, bytes }
    const image = await this.journal.importImage(source).finally(() => bytes.fill(0))
    const { name, url } = image
    const props = { name, url, showPreview: true }
    // The journal has added the image to the stored text. Add it to the merge base too: if the user removes the image
    // here, a merge must not restore it.
    this.#storedContent = JSON.stringify(withBlockProps(parseEntryBlocks(this.#storedContent) ?? [], blockId, props))
    if (this.#hasImageBlock(blockId)) {
      // Add the image here too, even if the editor that uploaded it is closed. Otherwise the next save would remove it
      // from the journal.
      this.#importedUrls.add(url)
      const text = withBlockProps(this.#text, blockId, props)
      if (view === this.#activeView) this.#setText(text)
      else this.#replaceText(text)
      this.#scheduleSave()
    }
    return image
  }

  /** Waits until no upload is running. The next pasted image is uploaded shortly after the previous one. */
  async #waitForUploads(): Promise<void> {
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

  #computeState(): DayState {
    const isReadOnly =
      this.#isDiscarded ||
      this.#entry === undefined ||
      this.#entry?.is_finished ||
      this.#isFinishing ||
      this.#deletion !== null
    return {
      entry: this.#entry,
      editorKey: this.#editorKey,
      editableView: isReadOnly ? null : this.#activeView,
      hasWrittenContent: hasWrittenContent(this.#text),
      isSettled: !this.#isBusy,
      failure: this.#failure,
      isUnreadable: this.#isUnreadable,
    }
  }

  /**
   * Notifies the listeners if the state has changed. Most keystrokes don't change it, so the page isn't rendered again.
   */
  #updateState(): void {
    const before = this.#state
    const now = this.#computeState()
    if ((Object.keys(now) as (keyof DayState)[]).every((key) => now[key] === before[key])) return
    this.#state = now
    this.#notifyListeners()
  }

  #notifyListeners(): void {
    for (const listener of [...this.#listeners]) listener()
  }
}

function* findImageBlocks(text: EntryBlock[]): Generator<EntryBlock> {
  for (const block of walkBlocks(text)) if (block.type === 'image') yield block
}

/** Returns the text without these images. Blocks that are nested in an image are kept. */
function withoutImages(text: EntryBlock[], images: Set<EntryBlock>): EntryBlock[] {
  return text.flatMap((block) => {
    const children = withoutImages(block.children ?? [], images)
    return images.has(block) ? children : [{ ...block, children }]
  })
}

function withBlockProps(text: EntryBlock[], blockId: string, props: EntryBlock['props']): EntryBlock[] {
  return text.map((block) =>
    block.id === blockId
      ? { ...block, props: { ...block.props, ...props } }
      : { ...block, children: withBlockProps(block.children ?? [], blockId, props) },
  )
}
