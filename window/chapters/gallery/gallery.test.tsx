// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { ChangeLogRecord } from '#shared/change-log.ts'
import type { ChapterNarrativeScene } from '#shared/chapter-document.ts'
import type { ChapterGallery } from '#shared/chapter-gallery.ts'
import type { ChapterImageCandidate, Synthesis } from '#shared/synthesis.ts'
import { openWindow } from '../../testing/open-window.tsx'
import { galleriesWithoutScene, resolveSceneGallery } from './scene-images.ts'

const image = (attachmentId: string) => ({ attachmentId, momentId: 'lake' })
const galleryOf = (...ids: string[]): ChapterGallery => ({ layout: 'auto', images: ids.map(image) })
const edit = (id: string, ...ids: string[]) => ({ id, title: id, sourceMomentIds: [], gallery: galleryOf(...ids) })
const scene = (fields: Partial<ChapterNarrativeScene>): ChapterNarrativeScene => ({
  type: 'narrative',
  title: 'The lake',
  paragraphs: ['It rained.'],
  pullQuote: null,
  timeline: null,
  ...fields,
})

test('an image chosen for one section leaves the suggestion of another', () => {
  const edits = [edit('own', 'b'), edit('left over', 'c'), edit('emptied')]
  expect(resolveSceneGallery(scene({ gallery: galleryOf('a', 'b') }), edits)).toEqual(galleryOf('a'))
  expect(resolveSceneGallery(scene({ gallery: galleryOf('a'), galleryEditId: 'own' }), edits)).toEqual(galleryOf('b'))
  const scenes = [scene({ galleryEditId: 'own' })]
  const document = { version: 1, title: '', summary: '', scenes, galleryEdits: edits } as const
  expect(galleriesWithoutScene(document)).toEqual([edits[1]])
})

/** Sees everything at once. */
class Sight {
  constructor(readonly tell: (changes: object[]) => void) {}
  observe = () => this.tell([{ isIntersecting: true }])
  disconnect = () => {}
}

const candidate = (id: string): ChapterImageCandidate => ({
  id,
  momentId: 'lake',
  momentTitle: `Photo ${id}`,
  date: '2025-03-07',
  name: `${id}.jpg`,
  mimeType: 'image/jpeg',
  width: 4,
  height: 3,
})

test('images are chosen against the chapter as it was when the editor opened, also when it is told anew', async () => {
  vi.stubGlobal('IntersectionObserver', Sight)
  let version = 'before'
  const tell = () => ({
    version: 1,
    title: 'March',
    summary: 'Rain.',
    scenes: [scene({ id: version, title: version, sourceMomentIds: ['lake'], gallery: galleryOf('a', 'b') })],
  })
  const { bridge, find } = openWindow(['/synthesis?period=2025-03'], {
    'synthesis:getState': () => ({
      kind: 'ready',
      synthesis: { document: tell(), citations: [] } as unknown as Synthesis,
    }),
    'synthesis:getGalleryOptions': () => ({ updatedAt: version, images: ['a', 'b', 'c', 'a'].map(candidate) }),
    'synthesis:saveGallery': () => {
      throw new Error('This chapter changed while editing. Close and reopen the image editor.')
    },
  })
  await find('Open image 2: Photo b')
  version = 'when opened'
  ;(await find('Edit images')).click()
  ;(await find('Move image 2 earlier')).click()
  await vi.waitFor(() =>
    expect(window.document.querySelector('[aria-label="Selected images"]')?.textContent).toMatch(/Photo b.*Photo a/),
  )
  ;(await find('Remove image 2 from chapter')).click()
  const boxes = () => [...window.document.querySelectorAll<HTMLElement>('[role=checkbox]')]
  const areChosen = (...chosen: boolean[]) =>
    vi.waitFor(() => expect(boxes().map((box) => box.getAttribute('aria-checked') === 'true')).toEqual(chosen))
  await areChosen(false, true, false)
  boxes()[2]?.click()
  await areChosen(false, true, true)

  const section = window.document.getElementById('chapter-scene-1')
  version = 'after'
  bridge.answer({ 'db:changeMoments:consume': () => [{ table_name: 'syntheses' } as ChangeLogRecord] })
  bridge.notify('db:changeLogs:written')
  await vi.waitFor(() => expect(section?.textContent).toContain('after'))
  ;(await find('Save images')).click()
  await vi.waitFor(() => expect(window.document.body.textContent).toContain('This chapter changed while editing.'))
  const saved = { period: { kind: 'month', key: '2025-03' }, targetId: 'after', expectedUpdatedAt: 'when opened' }
  expect(bridge.callsOf('synthesis:saveGallery')).toEqual([[{ ...saved, gallery: galleryOf('b', 'c') }]])
})

test('who has chosen another layout is back at the button, wherever that stands now', async () => {
  vi.stubGlobal('IntersectionObserver', Sight)
  const gallery = galleryOf('a', 'b')
  const chapterOf = (shown: ChapterGallery) => ({
    version: 1,
    title: 'March',
    summary: 'Rain.',
    scenes: [scene({ id: 'scene', sourceMomentIds: ['lake'], gallery: shown })],
  })
  const answer = (shown: ChapterGallery) => ({
    'synthesis:getState': () =>
      ({ kind: 'ready', synthesis: { document: chapterOf(shown), citations: [] } as unknown as Synthesis }) as const,
  })
  const { bridge, find } = openWindow(['/synthesis?period=2025-03'], {
    ...answer(gallery),
    'synthesis:getGalleryOptions': () => ({ updatedAt: 'now', images: ['a', 'b'].map(candidate) }),
    'synthesis:saveGallery': () => bridge.answer(answer({ ...gallery, layout: 'carousel' })),
  })
  const opener = await find('Edit images')
  opener.focus()
  opener.click()
  const save = await find('Save images')
  await vi.waitFor(() => expect(save.getAttribute('aria-disabled')).not.toBe('true'))
  save.click()
  await find('Next')
  await vi.waitFor(() => expect(window.document.activeElement?.textContent).toBe('Edit images'))
})
