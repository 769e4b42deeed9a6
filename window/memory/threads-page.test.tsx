// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { ThreadBrowseRow } from '#shared/threads.ts'
import { renderApp } from '../testing/render-app.tsx'

const thread = (relation_count: number, name: string | null, type: ThreadBrowseRow['type']): ThreadBrowseRow => ({
  id: `${relation_count}`,
  name,
  type,
  relation_count,
  latest_mention_at: null,
  activity: { fromDate: '2026-01-03', toDate: '2027-01-01', weeklyCounts: [0, 1] },
})

test('shows 24 threads at first, finds threads by name, and filters them by type', async () => {
  const people = Array.from({ length: 29 }, (_, index) => thread(index + 10, `Ana ${index}`, 'RELATIONSHIP'))
  const { findByName: find } = renderApp(['/threads'], {
    'db:threads:getBrowseRows': () => [thread(1, null, 'WORK'), thread(2, 'Café', 'INTEREST'), ...people],
  })
  const getNames = () =>
    [...document.querySelectorAll('[aria-label=Threads] .font-book')].map((name) => name.textContent)
  const expectThreads = (count: number, firstName: string) => {
    return vi.waitFor(() => expect([getNames().length, getNames()[0]]).toEqual([count, firstName]))
  }
  const search = async (text: string) => {
    const field = (await vi.waitFor(() => document.querySelector('[type=search]'))) as HTMLInputElement
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, text)
    field.dispatchEvent(new Event('input', { bubbles: true }))
  }

  const showMore = await find('Show more threads')
  await expectThreads(24, 'Ana 28')
  showMore.click()
  await expectThreads(31, 'Ana 28')
  await search(' UNTITLED ')
  await expectThreads(1, 'Untitled thread')
  await search('cafe')
  await expectThreads(1, 'Café')
  await search('')
  await expectThreads(24, 'Ana 28')

  ;(await find('Health')).click()
  await vi.waitFor(() => expect(document.body.textContent).toContain('No threads match this filter.'))
})
