/*
 * Checks the windows' requests about chapters and their galleries, then passes them to the
 * database operations. Each payload is parsed by its schema first, so an invalid one rejects the
 * request before the database operation is called. The queue state comes from the synthesis
 * manager instead, and is idle without one.
 */
import { getChapterGalleryOptions, saveChapterGallery } from '../db-ops/chapter-galleries.ts'
import { getSynthesisState } from '../db-ops/chapters.ts'
import { parseIpcPayload } from '../ipc/payload.ts'
import { handleEvenWhenLocked, handleWhenUnlocked } from '../ipc/requests.ts'
import { getSynthesisManager } from '../synthesis/synthesis-manager.ts'
import { gallerySaveSchema, galleryTargetSchema, synthesisPeriodSchema } from './synthesis-schemas.ts'

const GALLERY_WHEN_LOCKED = { errorWhenLocked: 'Unlock the journal to edit chapter images' }

/** Existing chapters can be read and changed even if the synthesis manager, which writes new ones, isn't running. */
export function registerSynthesisHandlers(): void {
  handleWhenUnlocked('synthesis:getState', { errorWhenLocked: 'SynthesisManager not initialized' }, (period) =>
    getSynthesisState(parseIpcPayload('synthesis:getState', synthesisPeriodSchema, period)),
  )
  handleEvenWhenLocked('synthesis:getQueueState', () => getSynthesisManager()?.getQueueState() ?? { kind: 'idle' })

  handleWhenUnlocked('synthesis:getGalleryOptions', GALLERY_WHEN_LOCKED, (payload) => {
    // Use the parsed values, not the payload: the schema trims `targetId`, so " a1 " is looked up
    // as "a1".
    const { period, targetId } = parseIpcPayload('synthesis:getGalleryOptions', galleryTargetSchema, payload)
    return getChapterGalleryOptions(period, targetId)
  })
  // `gallery` may be null but not left out, and `expectedUpdatedAt` must be a UTC time.
  handleWhenUnlocked('synthesis:saveGallery', GALLERY_WHEN_LOCKED, (payload) =>
    saveChapterGallery(parseIpcPayload('synthesis:saveGallery', gallerySaveSchema, payload)),
  )
}
