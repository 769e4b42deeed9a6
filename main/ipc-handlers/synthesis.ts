import { getChapterGalleryOptions, saveChapterGallery } from '../db-ops/chapter-galleries.ts'
import { getSynthesisState } from '../db-ops/chapters.ts'
import { parseIpcPayload } from '../ipc/payload.ts'
import { handle, handleAlways } from '../ipc/requests.ts'
import { getSynthesisManager } from '../synthesis/synthesis-manager.ts'
import { gallerySaveSchema, galleryTargetSchema, synthesisPeriodSchema } from './synthesis-schemas.ts'

const NO_GALLERY = { refusal: 'Unlock the journal to edit chapter images' }

/** Chapters are read from the open journal, whether any can be written now or not. */
export function registerSynthesisHandlers(): void {
  handle('synthesis:getState', { refusal: 'SynthesisManager not initialized' }, (period) =>
    getSynthesisState(parseIpcPayload('synthesis:getState', synthesisPeriodSchema, period)),
  )
  handleAlways('synthesis:getQueueState', () => getSynthesisManager()?.getQueueState() ?? { kind: 'idle' })

  handle('synthesis:getGalleryOptions', NO_GALLERY, (payload) => {
    const { period, targetId } = parseIpcPayload('synthesis:getGalleryOptions', galleryTargetSchema, payload)
    return getChapterGalleryOptions(period, targetId)
  })
  handle('synthesis:saveGallery', NO_GALLERY, (payload) =>
    saveChapterGallery(parseIpcPayload('synthesis:saveGallery', gallerySaveSchema, payload)),
  )
}
