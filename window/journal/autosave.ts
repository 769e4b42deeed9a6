/**
 * Saves the text of one day. All views of the day use the same `Autosave`, and so do all actions that save, finish or
 * delete the day or add an image to it. This way no typed word is lost, no newer text is overwritten, and no deleted
 * text comes back.
 *
 *     write ──▶ unsaved ──▶ saving ──▶ settled
 *                  ▲           │
 *                  └─ failed ◀─┘
 *
 * Changes are saved 800 ms after the last keystroke. They are saved immediately before the day closes, the journal
 * locks, the day is finished or an image is added.
 *
 * The day can also be changed on another device, or in another window. Each save therefore names the version that its
 * text is based on. If the journal has a newer version, it rejects the save. `Autosave` then merges both texts, shows
 * the result and saves it.
 */

import type { ImportedImageAttachment, ImportImageAttachmentInput } from '#shared/attachments.ts'
import type { DayKey } from '#shared/day-key.ts'
import { ENTRY_CHANGED, type Entry } from '#shared/entries.ts'
import { areBlocksEmpty, type EntryBlock, parseEntryBlocks } from '#shared/entry-document.ts'
import { isImageRefusal } from '#shared/entry-images.ts'
import { mergeTexts } from '#shared/merge-texts.ts'
import { addBlockProps, findImageBlocks, removeImageBlocks } from './image-blocks.ts'
import { EMPTY_CONTENT, StoredContent } from './stored-content.ts'
import { hasWrittenContent } from './written-content.ts'

const AUTOSAVE_DELAY_MS = 800
/** The longest time that changes stay unsaved while the user types without a pause. */
const MAX_AUTOSAVE_DELAY_MS = 5000

/** The requests that a day's `Autosave` sends to the journal. Responses must arrive in the order of the requests. */
export interface Journal {
  /**
   * `baseUpdatedAt` is the `updated_at` of the entry on which the text is based, or null if the day had no entry.
   * Returns null if the day has no entry and the text is empty, because an empty text creates no entry.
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
  #content = EMPTY_CONTENT
  #editorKey = 0
  #entry: Entry | null | undefined
  readonly #stored = new StoredContent()
  #isReading = false
  #isUnreadable = false

  /** When the oldest unsaved change was made, by `performance.now()`. Null if everything has been sent. */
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

  /** The open views of the day, in the order in which they were opened. The last one is in front. */
  #views: DayView[] = []
  #activeView: DayView | null = null
  /** The views whose editors show an old text, because it has changed while another view was active. */
  readonly #outdatedViews = new Set<DayView>()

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

  /**
   * Whether this `Autosave` can be dropped. It can if it was discarded, or if no view shows the day and everything is
   * saved.
   */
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
    void this.#activateFrontView()
    return () => {
      this.#views = this.#views.filter((other) => other !== view)
      this.#outdatedViews.delete(view)
      void this.#activateFrontView()
    }
  }

  /**
   * Several views can show the day, but only one of them may change the text. This method gives this right to the view
   * in front, as soon as the text of the previous view is saved. It doesn't wait for image uploads, so a user who
   * returns to a day with large images can type immediately.
   */
  async #activateFrontView(): Promise<void> {
    if (this.#isBusy) {
      const isStillOpen = this.#views.length > 0
      const save = isStillOpen ? this.saveText() : this.flush()
      await save.catch(() => {}) // the text is kept, and `state.failure` tells why
    }
    const frontView = this.#views.at(-1) ?? null
    if (frontView && this.#outdatedViews.has(frontView)) this.#requireNewEditor()
    this.#activeView = frontView
    this.#updateState()
    this.#notifyListeners() // `canBeDropped` may have changed even if `state` has not
  }

  /**
   * Receives the day's entry from a query. If its version differs from the current one, the entry is read again before
   * it is used, because the query's version may be the older one.
   */
  receiveEntry(entry: Entry | null): void {
    if (this.#entry === undefined) {
      this.#entry = entry
      this.#loadContent(entry?.content ?? null)
      this.#updateState()
      return
    }
    const isOtherVersion = entry?.updated_at !== this.#entry?.updated_at
    if (isOtherVersion) void this.#readAgain()
  }

  /**
   * Reads the stored entry again and merges it into the text. Does nothing while there are unsaved changes, since
   * saving them also finds and merges a newer version.
   */
  async #readAgain(): Promise<void> {
    if (this.#isBusy || this.#isReading) return
    this.#isReading = true
    const saveCountBefore = this.#saveCount
    const entry = await this.journal.read(this.day).catch(() => undefined)
    this.#isReading = false
    const wasSavedMeanwhile = this.#saveCount !== saveCountBefore
    if (entry !== undefined && !wasSavedMeanwhile && !this.#isBusy) this.#mergeStoredEntry(entry)
    this.#updateState()
  }

  /** Merges the stored text into the current one and shows the result. */
  #mergeStoredEntry(entry: Entry | null): void {
    const mergedText = this.#getMergedText(entry)
    const storedContent = entry?.content ?? null
    this.#entry = entry
    this.#stored.content = storedContent
    if (mergedText === null) {
      this.#loadContent(storedContent)
    } else {
      this.#isUnreadable = false
      this.#replaceText(mergedText)
    }
  }

  /**
   * Returns the current text merged with the stored one, or null if the stored text can't be read. If there are also
   * unsaved changes, it throws an error instead of returning null.
   */
  #getMergedText(entry: Entry | null): EntryBlock[] | null {
    const storedText = parseEntryBlocks(entry?.content ?? null)
    const baseContent = this.#stored.findMergeBase(entry)
    if (!this.#hasChangedSince(baseContent)) return storedText
    if (storedText === null) throw new Error('The saved content of this entry is invalid')
    return mergeTexts(parseEntryBlocks(baseContent), this.#text, storedText)
  }

  /** Whether the user has changed the text since it had this content. */
  #hasChangedSince(content: string): boolean {
    if (this.#isUnreadable) return false
    // The editor shows an empty entry as an empty paragraph, which is no change.
    const isStillEmpty = content === EMPTY_CONTENT && areBlocksEmpty(this.#text)
    return content !== this.#content && !isStillEmpty
  }

  /** Replaces the text, also in the open editor. If the editor can't show the new text, a new editor is created. */
  #replaceText(text: EntryBlock[]): void {
    const content = JSON.stringify(text)
    if (content === this.#content) return
    this.#setText(text, content)
    if (!this.#computeState().editableView?.replaceText(text)) this.#requireNewEditor()
  }

  #loadContent(content: string | null): void {
    const text = parseEntryBlocks(content)
    this.#isUnreadable = text === null
    this.#stored.content = content
    this.#setText(text ?? [])
    this.#requireNewEditor()
  }

  /**
   * Receives the editor's whole text after a change, and returns whether the text is new. Ignores editors that may no
   * longer change the text, and editors that have been replaced by a new one.
   */
  updateText(text: EntryBlock[], view: DayView, editorKey: number): boolean {
    const isCurrentEditor = view === this.#activeView && editorKey === this.#editorKey
    if (!isCurrentEditor || this.#entry?.is_finished) return false
    const content = JSON.stringify(text)
    if (content === this.#content) return false
    this.#setText(text, content)
    this.#scheduleSave()
    return true
  }

  #setText(text: EntryBlock[], content = JSON.stringify(text)): void {
    this.#text = text
    this.#content = content
    for (const view of this.#views) if (view !== this.#activeView) this.#outdatedViews.add(view)
  }

  #requireNewEditor(): void {
    this.#editorKey += 1
    this.#outdatedViews.clear()
  }

  #scheduleSave(): void {
    const now = performance.now()
    this.#unsavedSince ??= now
    clearTimeout(this.#timer)
    if (this.#deletion === null) {
      const latestSaveTime = this.#unsavedSince + MAX_AUTOSAVE_DELAY_MS
      const delay = Math.min(AUTOSAVE_DELAY_MS, latestSaveTime - now)
      if (delay > 0) this.#timer = setTimeout(() => this.#saveInBackground(), delay)
      else this.#saveInBackground() // in a busy browser, timers may not run until the user stops typing
    }
    this.#updateState()
  }

  #saveInBackground(): void {
    this.#save().catch(() => {}) // `state.failure` shows the error
  }

  /**
   * Sends the whole text immediately. It doesn't wait for an earlier save, since one lost response would then block all
   * later saves. If another save starts before this one ends, the returned promise gets the result of that later save.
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
    this.#stored.handleSent(content)
    this.#lastSave = this.journal.save(this.day, content, this.#entry?.updated_at ?? null).then(
      (entry) => {
        this.#stored.handleConfirmed(content, entry)
        this.#entry = entry
        return isLatestSave() ? this.#completeSave(entry) : this.#lastSave
      },
      (error) => {
        this.#stored.handleRejected(content)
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

  #handleSaveError(error: Error, isLatestSave: () => boolean): Promise<Entry | null> {
    if (error.message === ENTRY_CHANGED) {
      return this.#mergeAndSave(isLatestSave).catch((mergeError) =>
        isLatestSave() ? this.#handleSaveError(mergeError, isLatestSave) : this.#lastSave,
      )
    }
    const unknownImages = isImageRefusal(error.message) ? this.#findUnknownImages() : []
    if (unknownImages.length > 0) {
      this.#removeImages(unknownImages)
      this.#activeView?.showImageError(error.message)
      return this.#save()
    }
    this.#isSaving = false
    this.#failure = error.message
    this.#updateState()
    throw error
  }

  /**
   * Merges the text with the newer version that the journal has stored, and saves the result. If that version is
   * finished and the text adds something to it, the entry is reopened first.
   */
  async #mergeAndSave(isLatestSave: () => boolean): Promise<Entry | null> {
    let entry = await this.journal.read(this.day)
    if (isLatestSave() && entry?.is_finished && this.#addsTextTo(entry)) {
      await this.journal.setFinished(entry.id, this.day, false)
      entry = await this.journal.read(this.day)
    }
    if (!isLatestSave()) return this.#lastSave
    this.#mergeStoredEntry(entry)
    const isAlreadyStored = this.#content === (entry?.content ?? EMPTY_CONTENT)
    return isAlreadyStored ? this.#completeSave(entry) : this.#save()
  }

  #addsTextTo(entry: Entry): boolean {
    return JSON.stringify(this.#getMergedText(entry)) !== (entry.content ?? EMPTY_CONTENT)
  }

  /**
   * Returns the images that may have caused the journal to reject a save: those that the journal doesn't have yet.
   * Image blocks without a URL are left out, since they are still waiting for their upload.
   */
  #findUnknownImages(): EntryBlock[] {
    const storedImages = findImageBlocks(parseEntryBlocks(this.#stored.content) ?? [])
    const knownUrls = new Set([...storedImages.map(({ props }) => props?.url), ...this.#importedUrls])
    return findImageBlocks(this.#text).filter(({ props }) => props?.url && !knownUrls.has(props.url))
  }

  #removeImages(images: EntryBlock[]): void {
    this.#setText(removeImageBlocks(this.#text, images))
    this.#activeView?.removeImages(images.map(({ id }) => id ?? ''))
  }

  /**
   * Saves the text and waits for all image uploads. Call this before anything that makes later saves impossible, such
   * as closing the window. Rejects if the text could not be saved.
   */
  async flush(): Promise<void> {
    if (this.#uploads.size > 0) {
      // Wait for running uploads. If the window closed now, they would be lost and leave empty image blocks behind.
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
    const isBeingSaved = this.#isSaving && this.#unsavedSince === null
    if (isBeingSaved) await this.#lastSave.catch(() => {})
    if (this.#hasUnsavedText) await this.#save()
  }

  get #hasUnsavedText(): boolean {
    return this.#unsavedSince !== null || this.#failure !== null
  }

  /** Saves the text, even if nothing has changed, and returns the entry. */
  async saveEntry(): Promise<Entry> {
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
   * Saves the text and marks exactly this version of the entry as finished. If another device changes the entry in
   * between, tries again: the next save merges that change and shows it on the page.
   */
  async #saveAndFinish(): Promise<void> {
    const entry = await this.saveEntry()
    await this.#setFinished(entry, true).catch((error) => {
      if (error.message !== ENTRY_CHANGED) throw error
      return this.#saveAndFinish()
    })
  }

  async reopen(): Promise<void> {
    if (!this.#entry) return
    await this.#setFinished(this.#entry, false)
    // The last save may have failed because the entry had been finished on another device. The entry is open again, so
    // try once more.
    if (this.#failure !== null) this.#saveInBackground()
  }

  async #setFinished(entry: Entry, isFinished: boolean): Promise<void> {
    await this.journal.setFinished(entry.id, this.day, isFinished, isFinished ? entry.updated_at : undefined)
    this.#entry = { ...entry, is_finished: isFinished }
    this.#updateState()
  }

  /** Deletes the entry. Nothing is saved while this is running, since a save would restore the entry. */
  delete(): Promise<void> {
    clearTimeout(this.#timer)
    this.#deletion ??= this.#delete().finally(() => {
      this.#deletion = null
      if (this.#hasUnsavedText) this.#saveInBackground()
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
    return findImageBlocks(this.#text).some(({ id }) => id === blockId)
  }

  async #uploadImage(file: File, blockId: string, view: DayView): Promise<ImportedImageAttachment> {
    const { id: entryId } = await this.saveEntry() // the journal accepts images only for blocks that it has stored
    const bytes = new Uint8Array(await file.arrayBuffer())
    const source = { entryId, blockId, originalName: file.name, declaredMimeType: file.type, bytes }
    const image = await this.journal.importImage(source).finally(() => bytes.fill(0))
    this.#addUploadedImage(image, blockId, view)
    return image
  }

  #addUploadedImage({ name, url }: ImportedImageAttachment, blockId: string, view: DayView): void {
    const props = { name, url, showPreview: true }
    // The journal has added the image to the stored text. Add it to the merge base too: if the user removes the image
    // from the page, a merge must not restore it.
    const storedText = parseEntryBlocks(this.#stored.content) ?? []
    this.#stored.content = JSON.stringify(addBlockProps(storedText, blockId, props))
    if (!this.#hasImageBlock(blockId)) return
    // Add the image to the current text, even if the editor that uploaded it is closed. Otherwise the next save would
    // remove it from the journal.
    this.#importedUrls.add(url)
    const text = addBlockProps(this.#text, blockId, props)
    if (view === this.#activeView)
      this.#setText(text) // the editor of this view adds the image itself
    else this.#replaceText(text)
    this.#scheduleSave()
  }

  /**
   * Waits until no upload is running. Pasted images are uploaded one after the other, with a short gap between them, so
   * look again after each upload.
   */
  async #waitForUploads(): Promise<void> {
    while (this.#uploads.size > 0) {
      await Promise.allSettled(this.#uploads)
      await new Promise((resolve) => setTimeout(resolve))
    }
  }

  get #isBusy(): boolean {
    return (
      this.#hasUnsavedText || this.#isSaving || this.#isFinishing || this.#deletion !== null || this.#uploads.size > 0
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
    const newState = this.#computeState()
    const keys = Object.keys(newState) as (keyof DayState)[]
    const hasChanged = keys.some((key) => newState[key] !== this.#state[key])
    if (!hasChanged) return
    this.#state = newState
    this.#notifyListeners()
  }

  #notifyListeners(): void {
    for (const listener of [...this.#listeners]) listener()
  }
}
