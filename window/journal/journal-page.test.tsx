// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { renderApp } from '../testing/render-app.tsx'
import { setClock } from '../testing/set-clock.ts'

test.each([
  ['America/Los_Angeles', 'Asia/Tokyo'],
  ['Pacific/Auckland', 'America/Los_Angeles'],
])('keeps showing the same day after a flight from %s to %s', async (home, away) => {
  setClock('2027-01-04T20:00:00Z', home)
  let answer = () => {}
  const { findByName: find, bridge } = renderApp(['/journal?date=2027-01-04'], {
    'db:entries:getByDate': () =>
      new Promise((_, reject) => {
        answer = () => reject(new Error('It could not be read'))
      }),
  })
  const heading = () => document.querySelector('h1')?.textContent
  await vi.waitFor(() => expect(heading()).toBe('Monday, January 4, 2027'))
  setClock('2027-01-05T12:00:00Z', away)
  answer()
  await find('Try again')
  expect(heading()).toBe('Monday, January 4, 2027')
  const asked = bridge.callsOf('analysis:getEntrySchedulingStatuses').flat(2)
  expect(new Set(asked)).toEqual(new Set(['2027-01-04']))
})
