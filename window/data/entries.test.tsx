// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createAttachmentUrl } from '#shared/attachments.ts'
import type { Entry, EntryMetadata } from '#shared/entries.ts'
import { installFakeBridge } from '../testing/fake-bridge.ts'
import { renderHook } from '../testing/render-hook.tsx'
import {
  useDeleteEntry,
  useEntriesMetadataInRange,
  useEntryByDate,
  useEntryImagePreviewsInRange,
  useMarkEntryFinished,
  useSaveEntry,
} from './entries.ts'
import { queryKeys } from './query-keys.ts'

const DAY = '2026-05-04'
const IMAGE = '5a3f0a52-6d0e-4c1b-9d5e-2f6d1c9b7a10'
const createImageBlock = (url: string) => ({ type: 'image', props: { url, name: ' Lake ' } })

const createMetadata = (entry_date: string, word_count = 3): EntryMetadata => ({
  id: `id of ${entry_date}`,
  entry_date,
  word_count,
  is_finished: false,
})
const createEntry = (content: string, word_count = 3): Entry => ({
  ...createMetadata(DAY, word_count),
  content,
  updated_at: '2026-05-04T12:00:00.000Z',
  deleted_at: null,
  sync_status: 'dirty',
})

/** Renders the page of a day, beside a calendar of May and one of April. */
function renderDayAndCalendar(days: EntryMetadata[]) {
  const bridge = installFakeBridge({
    'db:entries:getMetadataInRange': (from, to) => days.filter((day) => from <= day.entry_date && day.entry_date <= to),
    'db:entries:upsert': ({ content }) => createEntry(content ?? ''),
    'db:entries:delete': () => ({
      success: true,
      analysisDeleted: 0,
      relationsDeleted: 0,
      momentsDeleted: 0,
      entryReflectionsDeleted: 0,
      threadsDeleted: 0,
    }),
  })
  const screen = renderHook(() => ({
    page: useEntryByDate(DAY).data,
    may: useEntriesMetadataInRange('2026-05-01', '2026-05-31').data,
    april: useEntriesMetadataInRange('2026-04-01', '2026-04-30').data,
    images: useEntryImagePreviewsInRange('2026-05-01', '2026-05-31').data,
    save: useSaveEntry().mutateAsync,
    finish: useMarkEntryFinished().mutateAsync,
    remove: useDeleteEntry().mutateAsync,
  }))
  const loaded = vi.waitFor(() => {
    const { page, may, april, images } = screen.result
    expect([page, may, april, images]).not.toContain(undefined)
  })
  return { bridge, screen, loaded }
}

test('adds a saved day to the cached lists at the right place, without reading them again', async () => {
  const { bridge, screen, loaded } = renderDayAndCalendar([createMetadata('2026-05-09'), createMetadata('2026-05-01')])
  await loaded
  const { april } = screen.result
  const readCount = bridge.callsOf('db:entries:getMetadataInRange').length

  await screen.result.save({ date: DAY, content: JSON.stringify([{ type: 'paragraph' }]), baseUpdatedAt: null })
  await vi.waitFor(() =>
    expect(screen.result.may?.map((day) => day.entry_date)).toEqual(['2026-05-09', DAY, '2026-05-01']),
  )
  expect(screen.result.page?.content).toBe('[{"type":"paragraph"}]')
  expect(screen.result.april).toBe(april)

  const { may, images } = screen.result
  await screen.result.save({ date: DAY, content: '[{"type":"heading"}]', baseUpdatedAt: null })
  await vi.waitFor(() => expect(screen.result.page?.content).toBe('[{"type":"heading"}]'))
  expect(screen.result.may).toBe(may)
  expect(screen.result.images).toBe(images)
  expect(bridge.callsOf('db:entries:getMetadataInRange')).toHaveLength(readCount)
})

test('updates the images of a day when its text is saved', async () => {
  const { bridge, screen, loaded } = renderDayAndCalendar([])
  await loaded
  const journalImage = createImageBlock(createAttachmentUrl(IMAGE))
  const webImage = createImageBlock('https://example.org/lake.png')

  await screen.result.save({
    date: DAY,
    content: JSON.stringify([webImage, { type: 'paragraph', children: [journalImage] }, journalImage]),
    baseUpdatedAt: null,
  })
  await vi.waitFor(() =>
    expect(screen.result.images).toEqual([
      { entry_id: `id of ${DAY}`, entry_date: DAY, images: [{ id: IMAGE, name: 'Lake' }] },
    ]),
  )
  bridge.answer({ 'db:entries:upsert': () => ({ ...createEntry(''), content: null }) })
  await screen.result.save({ date: DAY, content: JSON.stringify([]), baseUpdatedAt: null })
  await vi.waitFor(() => expect(screen.result.images).toEqual([]))
})

test('reads a list again if it was already outdated before the save', async () => {
  const days = [createMetadata('2026-05-09')]
  const { screen, loaded } = renderDayAndCalendar(days)
  await loaded
  const queryKey = queryKeys.entries.metadataInRange('2026-05-01', '2026-05-31')
  days.push(createMetadata(DAY), createMetadata('2026-05-02'))
  await screen.cache.invalidateQueries({ queryKey, refetchType: 'none' })
  await screen.result.save({ date: DAY, content: '[]', baseUpdatedAt: null })
  await vi.waitFor(() => expect(screen.result.may).toHaveLength(3))
})

test('ignores the old text of a read that was running during a save', async () => {
  const { bridge, screen, loaded } = renderDayAndCalendar([])
  await loaded
  let respond: (entry: Entry) => void = () => {}
  bridge.answer({
    'db:entries:getByDate': () =>
      new Promise((resolve) => {
        respond = resolve
      }),
  })
  void screen.cache.invalidateQueries({ queryKey: queryKeys.entry.byDate(DAY) })
  await screen.result.save({ date: DAY, content: '"new"', baseUpdatedAt: null })
  respond(createEntry('"old"'))
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(screen.result.page?.content).toBe('"new"')
})

test('shows at once that a day was finished or deleted, and changes nothing if a save fails', async () => {
  const { bridge, screen, loaded } = renderDayAndCalendar([])
  await loaded
  await screen.result.save({ date: DAY, content: '[]', baseUpdatedAt: null })
  const entryId = `id of ${DAY}`
  await screen.result.finish({ entryId, isFinished: true, dateKey: DAY })
  await vi.waitFor(() => expect(screen.result.page?.is_finished).toBe(true))

  const { page, may } = screen.result
  bridge.answer({
    'db:entries:upsert': () => {
      throw new Error('Reopen this entry before editing it')
    },
  })
  await expect(screen.result.save({ date: DAY, content: '"more"', baseUpdatedAt: null })).rejects.toThrow(
    'Reopen this entry',
  )
  expect([screen.result.page, screen.result.may]).toEqual([page, may])

  await screen.result.remove(entryId)
  await vi.waitFor(() => expect(screen.result.page).toBeNull())
})
