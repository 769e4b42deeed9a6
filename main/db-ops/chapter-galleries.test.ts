import { beforeEach, expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import type { ChapterDocument, ChapterNarrativeScene } from '#shared/chapter-document.ts'
import type { ChapterImage } from '#shared/chapter-gallery.ts'
import type { SynthesisSourceData } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { getChapterGalleryOptions, saveChapterGallery } from './chapter-galleries.ts'
import { getSynthesis, upsertSynthesis } from './chapters.ts'
import { preserveChapterGalleryEdits } from './gallery-carry-over.ts'
import { recordTimestampChange } from './row-versions.ts'

useTestJournal()

const period = { kind: 'month', key: '2026-03' } as const
const told: ChapterNarrativeScene = {
  type: 'narrative',
  title: 'Swimming',
  paragraphs: ['A lake.'],
  pullQuote: null,
  timeline: null,
}
const image = (name: string, momentId = name) => ({ momentId, attachmentId: `image-${name}` })

/** Scene "A" tells of moment "a", and "B" of "b"; each moment has an image. */
beforeEach(() => {
  const entry_id = addRow('entries', { entry_date: '2026-03-01', is_finished: true })
  const size = { width: 4, height: 3, bytes: 1 }
  const metadata = { version: 1, originalName: 'lake.png', mimeType: 'image/png', extension: 'png', ...size }
  for (const id of ['a', 'b']) {
    addRow('moments', { id, entry_id, date: '2026-03-01', name: ' ' })
    addRow('entry_attachments', { id: `image-${id}`, entry_id, storage_key: id, metadata: JSON.stringify(metadata) })
    addRow('moment_attachments', { moment_id: id, attachment_id: `image-${id}` })
  }
  const scenes = ['A', 'B'].map((id) => ({ ...told, id, sourceMomentIds: [id.toLowerCase()] }))
  const content = JSON.stringify({ version: 1, title: 'March', summary: 'A month.', scenes } satisfies ChapterDocument)
  const made = { prompt_version: 16, model: 'm', generated_at: '', is_stale: false }
  addRow('syntheses', { id: 'chapter', period_kind: 'month', period_key: period.key, content, ...made })
})

const readDocument = (): ChapterDocument => JSON.parse(getSynthesis(period)?.content ?? '')
const version = () => getSynthesis(period)?.updated_at ?? ''

function save(targetId: string, chosen: ChapterImage[] | null, expectedUpdatedAt = version()) {
  const gallery = chosen && { layout: 'mosaic' as const, images: chosen }
  saveChapterGallery({ period, targetId, expectedUpdatedAt, gallery })
}

test('a choice stands in place of the images that a scene was written with, until it is given back', () => {
  const { images } = getChapterGalleryOptions(period, 'A')
  expect(images).toMatchObject([{ id: 'image-a', momentTitle: 'Untitled moment', name: 'lake.png', width: 4 }])

  save('A', [image('a'), image('a')])
  const { scenes, galleryEdits: [edit] = [] } = readDocument()
  expect(edit).toMatchObject({ title: 'Swimming', sourceMomentIds: ['a'], gallery: { images: [image('a')] } })
  expect(scenes[0]?.galleryEditId).toBe(edit?.id)
  expect(
    getDatabase().prepare("select entity_id from change_logs where table_name = 'syntheses'").pluck().all(),
  ).toHaveLength(1)

  save('A', null)
  expect(readDocument().galleryEdits).toEqual([])
  expect(readDocument().scenes[0]).not.toHaveProperty('galleryEditId')
})

test('an editor that stayed open while the chapter was pushed can save, and one that missed a change cannot', () => {
  const opened = version()
  getDatabase().prepare("update syntheses set updated_at = '2026-04-02T10:00:00.000Z'").run()
  recordTimestampChange('chapter', opened, version())
  save('A', [image('a')], opened)
  expect(() => save('A', [], opened)).toThrow('This chapter changed while editing')
  expect(readDocument().galleryEdits?.[0]?.gallery.images).toHaveLength(1)
})

test('a choice holds only images of its section, each in one section only', () => {
  expect(() => save('A', [image('b')])).toThrow('An image is no longer linked to this section')
  save('A', [image('a')])
  addRow('moment_attachments', { moment_id: 'b', attachment_id: 'image-a' })
  expect(() => save('B', [image('a', 'b')])).toThrow('An image is already selected in another section')
  getDatabase().exec('delete from moment_attachments')
  save('A', [image('a')])
  expect(() => save('B', [image('b')])).toThrow('An image is no longer linked to this section')
  expect(() => save('C', [])).toThrow('This section has changed')
})

test('a choice goes on with its images when their day was analysed anew, but not with one that was deleted', () => {
  save('A', [image('a')])
  save('B', [image('b')])
  const { entry_id } = getDatabase().prepare("select entry_id from moments where id = 'a'").get() as {
    entry_id: string
  }
  getDatabase().exec("update moments set deleted_at = 'now'; update moment_attachments set deleted_at = 'now'")
  getDatabase().exec("update entry_attachments set deleted_at = 'now' where id = 'image-b'")
  addRow('moments', { id: 'new', entry_id, date: '2026-03-01' })
  addRow('moment_attachments', { moment_id: 'new', attachment_id: 'image-a' })

  const document = { ...readDocument(), scenes: [{ ...told, id: 'N', sourceMomentIds: ['new'] }] }
  const written = { document, sourceData: { version: 1, period } as SynthesisSourceData, citations: null }
  upsertSynthesis(
    'ann',
    period,
    { ...written, promptVersion: 16, model: 'm' },
    { at: new Date(), former: getSynthesis(period) },
  )
  const { scenes, galleryEdits: [edit, emptied] = [] } = readDocument()
  expect(edit?.gallery.images).toEqual([image('a', 'new')])
  expect(emptied?.gallery.images).toEqual([])
  expect(scenes[0]?.galleryEditId).toBe(edit?.id)
  expect(getChapterGalleryOptions(period, 'N').images).toMatchObject([{ id: 'image-a', momentId: 'new' }])
})

test('saved choices move to the scenes of a rewritten chapter that tell most of their moments', () => {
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
    scenes: sources.map((sourceMomentIds) => ({ ...told, sourceMomentIds, galleryEditId: 'old' })),
  })
  const place = (scenes: string[][], ...edits: ReturnType<typeof edit>[]) => {
    const carried = preserveChapterGalleryEdits(chapter(...scenes), { ...chapter(), galleryEdits: edits })
    expect(carried.galleryEdits).toEqual(edits)
    return carried.scenes.map(({ galleryEditId }) => galleryEditId)
  }
  expect(
    place(
      [
        ['c', 'd'],
        ['a', 'b'],
      ],
      edit('x', 'a', 'b', 'c'),
    ),
  ).toEqual([undefined, 'x'])
  expect(place([['a'], ['a', 'b']], edit('x', 'a', 'b'), edit('y', 'a', 'b', 'c'))).toEqual(['y', 'x'])
  expect(place([['a'], ['a']], edit('y', 'a'), edit('x', 'a'))).toEqual(['x', 'y'])
  expect(place([['a']], edit('x', 'z'))).toEqual([undefined])
  expect(preserveChapterGalleryEdits(chapter(['a']), null)).not.toHaveProperty('galleryEdits')
})
