// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createAttachmentUrl } from '#shared/attachments.ts'
import type { Entry, EntryMetadata } from '#shared/entries.ts'
import { installFakeBridge } from '../testing/fake-bridge.ts'
import { runHook } from '../testing/run-hook.tsx'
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
const imageBlock = (url: string) => ({ type: 'image', props: { url, name: ' Lake ' } })

const metadata = (entry_date: string, word_count = 3): EntryMetadata => ({
  id: `id of ${entry_date}`,
  entry_date,
  word_count,
  is_finished: false,
})
const stored = (content: string, word_count = 3): Entry => ({
  ...metadata(DAY, word_count),
  content,
  updated_at: '2026-05-04T12:00:00.000Z',
  deleted_at: null,
  sync_status: 'dirty',
})

/** The page of a day beside a calendar that shows May. */
function openJournal(days: EntryMetadata[]) {
  const bridge = installFakeBridge({
    'db:entries:getMetadataInRange': (from, to) => days.filter((day) => from <= day.entry_date && day.entry_date <= to),
    'db:entries:upsert': ({ content }) => stored(content ?? ''),
    'db:entries:delete': () => ({
      success: true,
      analysisDeleted: 0,
      relationsDeleted: 0,
      momentsDeleted: 0,
      entryReflectionsDeleted: 0,
      threadsDeleted: 0,
    }),
  })
  const screen = runHook(() => ({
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

test('a saved day appears at its place in the lists that cover it, without reading them again', async () => {
  const { bridge, screen, loaded } = openJournal([metadata('2026-05-09'), metadata('2026-05-01')])
  await loaded
  const { april } = screen.result
  const reads = bridge.callsOf('db:entries:getMetadataInRange').length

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
  expect(bridge.callsOf('db:entries:getMetadataInRange')).toHaveLength(reads)
})

test('the images of a day follow its text', async () => {
  const { bridge, screen, loaded } = openJournal([])
  await loaded
  const ours = imageBlock(createAttachmentUrl(IMAGE))
  const elsewhere = imageBlock('https://example.org/lake.png')

  await screen.result.save({
    date: DAY,
    content: JSON.stringify([elsewhere, { type: 'paragraph', children: [ours] }, ours]),
    baseUpdatedAt: null,
  })
  await vi.waitFor(() =>
    expect(screen.result.images).toEqual([
      { entry_id: `id of ${DAY}`, entry_date: DAY, images: [{ id: IMAGE, name: 'Lake' }] },
    ]),
  )
  bridge.answer({ 'db:entries:upsert': () => ({ ...stored(''), content: null }) })
  await screen.result.save({ date: DAY, content: JSON.stringify([]), baseUpdatedAt: null })
  await vi.waitFor(() => expect(screen.result.images).toEqual([]))
})

test('a list that is outdated for other reasons is read again instead of counting as up to date', async () => {
  const days = [metadata('2026-05-09')]
  const { screen, loaded } = openJournal(days)
  await loaded
  const queryKey = queryKeys.entries.metadataInRange('2026-05-01', '2026-05-31')
  days.push(metadata(DAY), metadata('2026-05-02'))
  await screen.cache.invalidateQueries({ queryKey, refetchType: 'none' })
  await screen.result.save({ date: DAY, content: '[]', baseUpdatedAt: null })
  await vi.waitFor(() => expect(screen.result.may).toHaveLength(3))
})

test('a read that was answered before a save does not bring the old text back', async () => {
  const { bridge, screen, loaded } = openJournal([])
  await loaded
  let answer: (entry: Entry) => void = () => {}
  bridge.answer({
    'db:entries:getByDate': () =>
      new Promise((resolve) => {
        answer = resolve
      }),
  })
  void screen.cache.invalidateQueries({ queryKey: queryKeys.entry.byDate(DAY) })
  await screen.result.save({ date: DAY, content: '"new"', baseUpdatedAt: null })
  answer(stored('"old"'))
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(screen.result.page?.content).toBe('"new"')
})

test('finishing and deleting a day show on its page at once; a refused save changes nothing', async () => {
  const { bridge, screen, loaded } = openJournal([])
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
