// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { openWindow } from '../testing/open-window.tsx'
import { setClock } from '../testing/set-clock.ts'

test('left open over New Year, it greets the new day and leads to its page', async () => {
  const written = {
    id: 'e',
    entry_date: '2026-12-31',
    content: '[]',
    word_count: 1,
    is_finished: false,
    updated_at: '',
    deleted_at: null,
    sync_status: 'synced' as const,
  }
  const greets = (text: string) => vi.waitFor(() => expect(document.querySelector('h1')?.textContent).toBe(text))
  setClock('2026-12-31T21:00:00Z', 'Europe/Berlin')
  const { find } = openWindow(['/home'], {
    'db:entries:getByDate': (day) => (day === written.entry_date ? written : null),
  })
  await find("Continue today's entry")
  await greets('Good evening')
  setClock('2026-12-31T23:01:00Z', 'Europe/Berlin')
  await find('Open journal')
  await greets('Good night')
  setClock('2027-01-01T07:00:00Z', 'Europe/Berlin')
  await greets('Good morning')
  await find('Writing year 2027')
})

test.each(['Asia/Tokyo', 'America/Los_Angeles'])('after a flight to %s its year has twelve months', async (zone) => {
  setClock('2027-01-04T12:00:00Z', 'Europe/Berlin')
  const { find } = openWindow(['/home'])
  await find('Writing year 2027')
  setClock('2027-01-04T23:00:00Z', zone)
  await find('Open journal')
  const months = [...(await find('Writing year 2027')).querySelectorAll('text')].map((month) => month.textContent)
  expect(months.join(' ')).toBe('Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec')
})
