// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { ChangeLogRecord } from '#shared/change-log.ts'
import type { ChapterNarrativeScene } from '#shared/chapter-document.ts'
import type { ChapterGallery } from '#shared/chapter-gallery.ts'
import type { ChapterImageCandidate, Synthesis } from '#shared/synthesis.ts'
import { renderApp } from '../../testing/render-app.tsx'
import { findGalleriesWithoutScene, resolveSceneGallery } from './scene-images.ts'

/**
 * All images belong to the same moment, so the comparisons below depend only on the attachment ids
 * and their order.
 */
const createImage = (attachmentId: string) => ({ attachmentId, momentId: 'lake' })
const createGallery = (...ids: string[]): ChapterGallery => ({ layout: 'auto', images: ids.map(createImage) })
const createGalleryEdit = (id: string, ...ids: string[]) => ({
  id,
  title: id,
  sourceMomentIds: [],
  gallery: createGallery(...ids),
})
const createScene = (fields: Partial<ChapterNarrativeScene>): ChapterNarrativeScene => ({
  type: 'narrative',
  title: 'The lake',
  paragraphs: ['It rained.'],
  pullQuote: null,
  timeline: null,
  ...fields,
})

test('does not suggest an image for a scene if the user has chosen it for another one', () => {
  const edits = [createGalleryEdit('own', 'b'), createGalleryEdit('left over', 'c'), createGalleryEdit('emptied')]
  // The scene suggests "a" and "b", but the edit "own" already contains "b". So only "a" is left.
  expect(resolveSceneGallery(createScene({ gallery: createGallery('a', 'b') }), edits)).toEqual(createGallery('a'))
  // A linked edit replaces the suggestions completely: "a" is not added to the chosen "b".
  expect(resolveSceneGallery(createScene({ gallery: createGallery('a'), galleryEditId: 'own' }), edits)).toEqual(
    createGallery('b'),
  )
  // "own" is linked to the scene, and "emptied" has no images to show. That leaves only "left
  // over", the edit at index 1.
  const scenes = [createScene({ galleryEditId: 'own' })]
  const document = { version: 1, title: '', summary: '', scenes, galleryEdits: edits } as const
  expect(findGalleriesWithoutScene(document)).toEqual([edits[1]])
})

/** Reports each element as visible as soon as it is observed. */
class FakeIntersectionObserver {
  constructor(readonly onChange: (changes: object[]) => void) {}
  observe = () => this.onChange([{ isIntersecting: true }])
  disconnect = () => {}
}

const createCandidate = (id: string): ChapterImageCandidate => ({
  id,
  momentId: 'lake',
  momentTitle: `Photo ${id}`,
  date: '2025-03-07',
  name: `${id}.jpg`,
  mimeType: 'image/jpeg',
  width: 4,
  height: 3,
})

// The page, the editor and the rewritten chapter each see another version: "before", "when opened"
// and "after". The save has to send the second one, so that the rewrite in between is noticed.
test('saves images for the version that the editor has opened, even if the chapter was written again since', async () => {
  vi.stubGlobal('IntersectionObserver', FakeIntersectionObserver)
  // This one variable serves as the id and the title of the scene and as the version of the
  // gallery options. Changing it has no effect until the app asks for the data again.
  let version = 'before'
  const createDocument = () => ({
    version: 1,
    title: 'March',
    summary: 'Rain.',
    scenes: [createScene({ id: version, title: version, sourceMomentIds: ['lake'], gallery: createGallery('a', 'b') })],
  })
  const { bridge, findByName: find } = renderApp(['/synthesis?period=2025-03'], {
    'synthesis:getState': () => ({
      kind: 'ready',
      synthesis: { document: createDocument(), citations: [] } as unknown as Synthesis,
    }),
    'synthesis:getGalleryOptions': () => ({ updatedAt: version, images: ['a', 'b', 'c', 'a'].map(createCandidate) }),
    'synthesis:saveGallery': () => {
      throw new Error('This chapter changed while editing. Close and reopen the image editor.')
    },
  })
  await find('Open image 2: Photo b')
  // Changed after the page has loaded but before the editor opens. So the test can tell the
  // version of the editor from that of the page.
  version = 'when opened'
  ;(await find('Edit images')).click()
  ;(await find('Move image 2 earlier')).click()
  // The next click refers to a position, so the new order must be visible first. After the move,
  // image 2 is "a". Without waiting, the click could remove "b" instead.
  await vi.waitFor(() =>
    expect(window.document.querySelector('[aria-label="Selected images"]')?.textContent).toMatch(/Photo b.*Photo a/),
  )
  ;(await find('Remove image 2 from chapter')).click()
  const findCheckboxes = () => [...window.document.querySelectorAll<HTMLElement>('[role=checkbox]')]
  const waitForChecked = (...expected: boolean[]) =>
    vi.waitFor(() =>
      expect(findCheckboxes().map((box) => box.getAttribute('aria-checked') === 'true')).toEqual(expected),
    )
  // The options list "a" twice, but there are only three checkboxes, for "a", "b" and "c". Only
  // "b" is still selected.
  await waitForChecked(false, true, false)
  findCheckboxes()[2]?.click()
  await waitForChecked(false, true, true)

  // The anchor depends on the position of the scene and not on its id, so this element remains
  // when the scene gets a new id.
  const section = window.document.getElementById('chapter-scene-1')
  version = 'after'
  // The record names the table of the chapters, so the notification makes the page load the
  // chapter again while the editor stays open.
  bridge.answer({ 'db:changeMoments:consume': () => [{ table_name: 'syntheses' } as ChangeLogRecord] })
  bridge.notify('db:changeLogs:written')
  await vi.waitFor(() => expect(section?.textContent).toContain('after'))
  ;(await find('Save images')).click()
  await vi.waitFor(() => expect(window.document.body.textContent).toContain('This chapter changed while editing.'))
  // The target follows the reloaded page, but the expected version stays the one from the opening
  // of the editor. The images show that the reload didn't reset the user's choice: "b" was kept
  // and "c" was added at the end.
  const savedEdit = { period: { kind: 'month', key: '2025-03' }, targetId: 'after', expectedUpdatedAt: 'when opened' }
  expect(bridge.callsOf('synthesis:saveGallery')).toEqual([[{ ...savedEdit, gallery: createGallery('b', 'c') }]])
})

test('moves the focus back to the edit button, even if the new layout has replaced that button', async () => {
  vi.stubGlobal('IntersectionObserver', FakeIntersectionObserver)
  const gallery = createGallery('a', 'b')
  const createDocument = (shownGallery: ChapterGallery) => ({
    version: 1,
    title: 'March',
    summary: 'Rain.',
    scenes: [createScene({ id: 'scene', sourceMomentIds: ['lake'], gallery: shownGallery })],
  })
  const createAnswers = (shownGallery: ChapterGallery) => ({
    'synthesis:getState': () =>
      ({
        kind: 'ready',
        synthesis: { document: createDocument(shownGallery), citations: [] } as unknown as Synthesis,
      }) as const,
  })
  const { bridge, findByName: find } = renderApp(['/synthesis?period=2025-03'], {
    ...createAnswers(gallery),
    'synthesis:getGalleryOptions': () => ({ updatedAt: 'now', images: ['a', 'b'].map(createCandidate) }),
    'synthesis:saveGallery': () => bridge.answer(createAnswers({ ...gallery, layout: 'carousel' })),
  })
  const editButton = await find('Edit images')
  editButton.focus()
  editButton.click()
  const saveButton = await find('Save images')
  // The button stays disabled until the editor has loaded a version, and a click before that would
  // do nothing.
  await vi.waitFor(() => expect(saveButton.getAttribute('aria-disabled')).not.toBe('true'))
  saveButton.click()
  // This button belongs to the carousel, so finding it means that the new layout is on the page.
  await find('Next')
  // Compares the text and not the element, because `editButton` may no longer be in the document.
  await vi.waitFor(() => expect(window.document.activeElement?.textContent).toBe('Edit images'))
})
