// @vitest-environment happy-dom
import { format } from 'date-fns'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { toDayKey } from '#shared/day-key.ts'
import type { EntryMetadata } from '#shared/entries.ts'
import { useAppStore } from '../../state/app-store.ts'
import { renderApp } from '../../testing/render-app.tsx'
import { setClock } from '../../testing/set-clock.ts'
import { calendarGridDays, calendarMonthIndex } from './months.ts'

const entry = (entry_date: string, is_finished = true): EntryMetadata => {
  return { id: `entry of ${entry_date}`, entry_date, word_count: 200, is_finished }
}

const photo = (entry_id: string, entry_date: string) => ({ entry_id, entry_date, images: [{ id: 'p', name: '' }] })

test('a month has all weeks that contain one of its days', () => {
  const weeks = (weekStartsOn: 0 | 1) => calendarGridDays(new Date(2026, 1, 1), weekStartsOn).length / 7
  expect([weeks(0), weeks(1)]).toEqual([4, 5])
})

test('describes the entry, images and analysis status of each day', async () => {
  useAppStore.getState().setJournalCalendarMonth(calendarMonthIndex(new Date(2024, 2)))
  const { findByName: find } = renderApp(['/timeline'], {
    'db:entries:getMetadataInRange': () => [entry('2024-03-04'), entry('2024-03-05', false), entry('2024-03-06')],
    'db:entries:getImagePreviewsInRange': () => [
      photo('entry of 2024-03-04', '2024-03-04'),
      photo('an entry deleted since', '2024-03-06'),
    ],
    'analysis:getEntrySchedulingStatuses': () => ({
      '2024-03-04': { kind: 'queued', position: 1 },
      '2024-03-06': { kind: 'unavailable', reason: 'offline' },
    }),
  })
  const state = async (name: string) => (await find(`Open journal for ${name}`)).dataset.entryState
  expect(await state('Monday, March 4, 2024, entry, 1 photo, analysing…')).toBe('queued')
  expect(await state('Tuesday, March 5, 2024, draft')).toBe('draft')
  expect(await state('Wednesday, March 6, 2024, entry, analysis paused')).toBe('paused')
  expect(await state('Thursday, March 7, 2024')).toBe('empty')

  const weeks = [...(await find('March 2024')).querySelectorAll('[role=row]')]
  expect(weeks.map((week) => week.querySelectorAll('[role=gridcell]').length)).toEqual([7, 7, 7, 7, 7, 7])
})

test('says that the analysis status is loading after a jump to another month', async () => {
  const today = toDayKey(new Date())
  useAppStore.getState().setJournalCalendarMonth(calendarMonthIndex(new Date(2024, 2)))
  const { findByName: find, bridge } = renderApp(['/timeline'], {
    'db:entries:getMetadataInRange': (from) => [entry(from < '2025' ? '2024-03-04' : today)],
    'analysis:getEntrySchedulingStatuses': () => ({ '2024-03-04': { kind: 'done' } }),
  })
  await find('Open journal for Monday, March 4, 2024, entry, analysed')
  bridge.answer({ 'analysis:getEntrySchedulingStatuses': () => new Promise(() => {}) })
  ;(await find('Today')).click()
  await find(`Open journal for ${format(new Date(), 'EEEE, MMMM d, yyyy')}, entry, checking analysis status…`)
})

test('moves between days with the keyboard, opens a day, and later returns to its month', async () => {
  useAppStore.getState().setJournalCalendarMonth(calendarMonthIndex(new Date(2026, 2)))
  const { findByName: find, getUrl: address, router } = renderApp(['/timeline'])
  const press = (key: string) => {
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
  }
  const expectFocusOn = (day: string) =>
    vi.waitFor(() => expect((document.activeElement as HTMLElement).dataset.calendarDate).toBe(day))

  ;(await find('Open journal for Tuesday, March 31, 2026')).focus()
  for (const [key, day] of [
    ['PageUp', '2026-02-28'],
    ['ArrowRight', '2026-03-01'],
    ['ArrowUp', '2026-02-22'],
    ['End', '2026-02-28'],
  ] as const) {
    press(key)
    await expectFocusOn(day)
  }
  ;(document.activeElement as HTMLElement).click()
  await vi.waitFor(() => expect(address()).toBe('/journal?date=2026-02-28'))
  void router.navigate({ to: '/timeline' })
  await vi.waitFor(() => expect(document.querySelector('h1')?.textContent).toBe('February 2026'))
})

describe('when the date or the time zone changes', () => {
  beforeEach(() => useAppStore.getState().setJournalCalendarMonth(null))
  const getDays = () => [...document.querySelectorAll<HTMLButtonElement>('[aria-hidden=false] [data-calendar-date]')]
  const expectDays = (firstDay: string, count: number) =>
    vi.waitFor(() => expect([getDays()[0]?.dataset.calendarDate, getDays().length]).toEqual([firstDay, count]))

  test.each([
    ['Asia/Tokyo', '2027-01-05'],
    ['America/Los_Angeles', '2027-01-04'],
  ])('shows the whole month after a change to the time zone %s, where today is %s', async (zone, today) => {
    setClock('2027-01-04T12:00:00Z', 'Europe/Berlin')
    renderApp(['/timeline'])
    await expectDays('2026-12-27', 42)
    setClock('2027-01-04T23:00:00Z', zone)
    const isToday = (day: HTMLElement) => day.getAttribute('aria-current') === 'date'
    await vi.waitFor(() => expect(getDays().find(isToday)?.dataset.calendarDate).toBe(today))
    expect(getDays().find(isToday)?.disabled).toBe(false)
    await expectDays('2026-12-27', 42)
  })

  test('opens with the new month on its first day, unless another month was shown last', async () => {
    setClock('2026-12-31T12:00:00Z', 'UTC')
    const { findByName: find, router } = renderApp(['/timeline'])
    const leaveAndReturn = async () => {
      await router.navigate({ to: '/threads' })
      await vi.waitFor(() => expect(getDays()).toEqual([]))
      await router.navigate({ to: '/timeline' })
    }
    await expectDays('2026-11-29', 35)
    setClock('2027-01-01T08:00:00Z', 'UTC')
    await leaveAndReturn()
    await expectDays('2026-12-27', 42)
    ;(await find('Previous month')).click()
    await expectDays('2026-11-29', 35)
    await leaveAndReturn()
    await expectDays('2026-11-29', 35)
  })

  test('a future day can only be opened if it has an entry, written in a time zone further east', async () => {
    setClock('2027-01-04T12:00:00Z', 'America/Los_Angeles')
    renderApp(['/timeline'], { 'db:entries:getMetadataInRange': () => [entry('2027-01-05')] })
    const isEnabled = (day: string) => getDays().find(({ dataset }) => dataset.calendarDate === day)?.disabled === false
    await vi.waitFor(() => expect(isEnabled('2027-01-05')).toBe(true))
    expect(isEnabled('2027-01-06')).toBe(false)
  })
})
