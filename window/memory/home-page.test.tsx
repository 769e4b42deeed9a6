// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { renderApp } from '../testing/render-app.tsx'
import { setClock } from '../testing/set-clock.ts'

test('shows the new day and year when it stays open over New Year', async () => {
  const entry = {
    id: 'e',
    entry_date: '2026-12-31',
    content: '[]',
    word_count: 1,
    is_finished: false,
    updated_at: '',
    deleted_at: null,
    sync_status: 'synced' as const,
  }
  const expectGreeting = (text: string) =>
    vi.waitFor(() => expect(document.querySelector('h1')?.textContent).toBe(text))
  setClock('2026-12-31T21:00:00Z', 'Europe/Berlin')
  const { findByName: find } = renderApp(['/home'], {
    'db:entries:getByDate': (day) => (day === entry.entry_date ? entry : null),
  })
  await find("Continue today's entry")
  await expectGreeting('Good evening')
  setClock('2026-12-31T23:01:00Z', 'Europe/Berlin')
  await find('Open journal')
  await expectGreeting('Good night')
  setClock('2027-01-01T07:00:00Z', 'Europe/Berlin')
  await expectGreeting('Good morning')
  await find('Writing year 2027')
})

test.each(['Asia/Tokyo', 'America/Los_Angeles'])(
  'shows all twelve months after the time zone changes to %s',
  async (zone) => {
    setClock('2027-01-04T12:00:00Z', 'Europe/Berlin')
    const { findByName: find } = renderApp(['/home'])
    await find('Writing year 2027')
    setClock('2027-01-04T23:00:00Z', zone)
    await find('Open journal')
    const months = [...(await find('Writing year 2027')).querySelectorAll('text')].map((month) => month.textContent)
    expect(months.join(' ')).toBe('Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec')
  },
)
