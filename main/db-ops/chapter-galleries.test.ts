import { beforeEach, expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import type { ChapterDocument, ChapterNarrativeScene } from '#shared/chapter-document.ts'
import type { ChapterImage } from '#shared/chapter-gallery.ts'
import type { SynthesisSourceData } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { getChapterGalleryOptions, saveChapterGallery } from './chapter-galleries.ts'
import { preserveChapterGalleryEdits } from './chapter-gallery-edits.ts'
import { getSynthesis, upsertSynthesis } from './chapters.ts'
import { recordTimestampChange } from './row-versions.ts'

useTestJournal()

const period = { kind: 'month', key: '2026-03' } as const
const sceneWithoutImages: ChapterNarrativeScene = {
  type: 'narrative',
  title: 'Swimming',
  paragraphs: ['A lake.'],
  pullQuote: null,
  timeline: null,
}
const toChapterImage = (name: string, momentId = name) => ({ momentId, attachmentId: `image-${name}` })

/**
 * A chapter with two scenes. Scene "A" is about moment "a", and scene "B" is about moment "b". Each moment has an
 * image.
 */
beforeEach(() => {
  const entry_id = addRow('entries', { entry_date: '2026-03-01', is_finished: true })
  const size = { width: 4, height: 3, bytes: 1 }
  const metadata = { getChapterVersion: 1, originalName: 'lake.png', mimeType: 'image/png', extension: 'png', ...size }
  for (const id of ['a', 'b']) {
    addRow('moments', { id, entry_id, date: '2026-03-01', name: ' ' })
    addRow('entry_attachments', { id: `image-${id}`, entry_id, storage_key: id, metadata: JSON.stringify(metadata) })
    addRow('moment_attachments', { moment_id: id, attachment_id: `image-${id}` })
  }
  const scenes = ['A', 'B'].map((id) => ({ ...sceneWithoutImages, id, sourceMomentIds: [id.toLowerCase()] }))
  const content = JSON.stringify({ version: 1, title: 'March', summary: 'A month.', scenes } satisfies ChapterDocument)
  const made = { prompt_version: 16, model: 'm', generated_at: '', is_stale: false }
  addRow('syntheses', { id: 'chapter', period_kind: 'month', period_key: period.key, content, ...made })
})

const readDocument = (): ChapterDocument => JSON.parse(getSynthesis(period)?.content ?? '')
const version = () => getSynthesis(period)?.updated_at ?? ''

function saveGallery(targetId: string, chosen: ChapterImage[] | null, expectedUpdatedAt = version()) {
  const gallery = chosen && { layout: 'mosaic' as const, images: chosen }
  saveChapterGallery({ period, targetId, expectedUpdatedAt, gallery })
}

test('replaces the images of a scene with those the user has chosen, until the user removes the choice', () => {
  const { images } = getChapterGalleryOptions(period, 'A')
  expect(images).toMatchObject([{ id: 'image-a', momentTitle: 'Untitled moment', name: 'lake.png', width: 4 }])

  saveGallery('A', [toChapterImage('a'), toChapterImage('a')])
  const { scenes, galleryEdits: [edit] = [] } = readDocument()
  expect(edit).toMatchObject({ title: 'Swimming', sourceMomentIds: ['a'], gallery: { images: [toChapterImage('a')] } })
  expect(scenes[0]?.galleryEditId).toBe(edit?.id)
  expect(
    getDatabase().prepare("select entity_id from change_logs where table_name = 'syntheses'").pluck().all(),
  ).toHaveLength(1)

  saveGallery('A', null)
  expect(readDocument().galleryEdits).toEqual([])
  expect(readDocument().scenes[0]).not.toHaveProperty('galleryEditId')
})

test('can save after the chapter was only pushed to the backend, but not after it was changed', () => {
  const openedVersion = version()
  getDatabase().prepare("update syntheses set updated_at = '2026-04-02T10:00:00.000Z'").run()
  recordTimestampChange('chapter', openedVersion, version())
  saveGallery('A', [toChapterImage('a')], openedVersion)
  expect(() => saveGallery('A', [], openedVersion)).toThrow('This chapter changed while editing')
  expect(readDocument().galleryEdits?.[0]?.gallery.images).toHaveLength(1)
})

test('accepts only images of the section that no other section uses', () => {
  expect(() => saveGallery('A', [toChapterImage('b')])).toThrow('An image is no longer linked to this section')
  saveGallery('A', [toChapterImage('a')])
  addRow('moment_attachments', { moment_id: 'b', attachment_id: 'image-a' })
  expect(() => saveGallery('B', [toChapterImage('a', 'b')])).toThrow('An image is already selected in another section')
  getDatabase().exec('delete from moment_attachments')
  saveGallery('A', [toChapterImage('a')])
  expect(() => saveGallery('B', [toChapterImage('b')])).toThrow('An image is no longer linked to this section')
  expect(() => saveGallery('C', [])).toThrow('This section has changed')
})

test('keeps the chosen images when their day is analysed again, except for a deleted one', () => {
  saveGallery('A', [toChapterImage('a')])
  saveGallery('B', [toChapterImage('b')])
  const { entry_id } = getDatabase().prepare("select entry_id from moments where id = 'a'").get() as {
    entry_id: string
  }
  getDatabase().exec("update moments set deleted_at = 'now'; update moment_attachments set deleted_at = 'now'")
  getDatabase().exec("update entry_attachments set deleted_at = 'now' where id = 'image-b'")
  addRow('moments', { id: 'new', entry_id, date: '2026-03-01' })
  addRow('moment_attachments', { moment_id: 'new', attachment_id: 'image-a' })

  const document = { ...readDocument(), scenes: [{ ...sceneWithoutImages, id: 'N', sourceMomentIds: ['new'] }] }
  const written = { document, sourceData: { version: 1, period } as SynthesisSourceData, citations: null }
  upsertSynthesis(
    'ann',
    period,
    { ...written, promptVersion: 16, model: 'm' },
    { at: new Date(), former: getSynthesis(period) },
  )
  const { scenes, galleryEdits: [edit, emptied] = [] } = readDocument()
  expect(edit?.gallery.images).toEqual([toChapterImage('a', 'new')])
  expect(emptied?.gallery.images).toEqual([])
  expect(scenes[0]?.galleryEditId).toBe(edit?.id)
  expect(getChapterGalleryOptions(period, 'N').images).toMatchObject([{ id: 'image-a', momentId: 'new' }])
})

test('moves saved galleries to the scenes of the rewritten chapter that share most of their moments', () => {
  const edit = (id: string, ...sourceMomentIds: string[]) => ({
    id,
    title: id,
    sourceMomentIds,
    gallery: { layout: 'auto' as const, images: [] },
  })
  const chapter = (...sources: string[][]): ChapterDocument => ({
    version: 1,
    title: 'March',
    summary: 'A month.',
    scenes: sources.map((sourceMomentIds) => ({ ...sceneWithoutImages, sourceMomentIds, galleryEditId: 'old' })),
  })
  const getGalleryOfEachScene = (scenes: string[][], ...edits: ReturnType<typeof edit>[]) => {
    const carried = preserveChapterGalleryEdits(chapter(...scenes), { ...chapter(), galleryEdits: edits })
    expect(carried.galleryEdits).toEqual(edits)
    return carried.scenes.map(({ galleryEditId }) => galleryEditId)
  }
  expect(
    getGalleryOfEachScene(
      [
        ['c', 'd'],
        ['a', 'b'],
      ],
      edit('x', 'a', 'b', 'c'),
    ),
  ).toEqual([undefined, 'x'])
  expect(getGalleryOfEachScene([['a'], ['a', 'b']], edit('x', 'a', 'b'), edit('y', 'a', 'b', 'c'))).toEqual(['y', 'x'])
  expect(getGalleryOfEachScene([['a'], ['a']], edit('y', 'a'), edit('x', 'a'))).toEqual(['x', 'y'])
  expect(getGalleryOfEachScene([['a']], edit('x', 'z'))).toEqual([undefined])
  expect(preserveChapterGalleryEdits(chapter(['a']), null)).not.toHaveProperty('galleryEdits')
})
