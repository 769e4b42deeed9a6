import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { useBuiltPage } from '#dev/test-page.ts'
import type { SearchOptions } from '#shared/search.ts'
import type { FakeBridge } from '../testing/fake-bridge.ts'

const openPage = await useBuiltPage('testing/page.html')
let page: Page

beforeEach(async () => {
  page = await openPage({ hash: '#/home', before: fillJournal })
  await page.getByRole('button', { name: 'Open journal' }).waitFor()
  return () => page.close()
})

/** Runs in the page. Fifty moments are found for every term, in pages of twenty. */
function fillJournal() {
  const moment = (number: number) => ({
    id: `m${number}`,
    kind: 'moment',
    name: `Kafe ${number}`,
    date: '2024-03-05',
    type: '',
    updated_at: '',
    excerpt: '12. In İstanbul, a café.',
    matched_role: null,
    matched_at: null,
  })
  const content = JSON.stringify([{ type: 'paragraph', content: [{ type: 'text', text: 'In İstanbul kafe, kafe' }] }])
  const day = { id: 'e', content, is_finished: true, word_count: 4, deleted_at: null, updated_at: '', sync_status: '' }
  Object.assign(globalThis, {
    fakeAnswers: {
      'search:query': ({ term, cursor }: SearchOptions) => {
        const from = Number(cursor ?? 0)
        const results = Array.from({ length: Math.min(20, 50 - from) }, (_, index) => moment(from + index))
        if (term === 'nothing') return { results: [], nextCursor: null }
        return { results, nextCursor: from < 40 ? String(from + 20) : null }
      },
      'db:moments:getById': (id: string) => ({ id, name: 'Kafe', content: 'Kafe', date: '2024-03-05', entry_id: 'e' }),
      'db:entries:getByDate': (entry_date: string) => ({ ...day, entry_date }),
    },
  })
}

const searches = () =>
  page.evaluate(() =>
    (Reflect.get(globalThis, 'fakeBridge') as FakeBridge)
      .callsOf('search:query')
      .map(([options]) => options as SearchOptions)
      .map(({ term, type, sort, cursor }) => [term, type, sort, cursor]),
  )
const options = () => page.getByRole('option')
const selected = () => page.locator('[role=option][data-selected=true]').getAttribute('data-value')

test('a search is asked once for what was typed, and goes on as one scrolls', async () => {
  await page.keyboard.press('Control+K')
  const field = page.getByRole('combobox')
  await options().first().waitFor()
  await field.fill('k')
  await page.getByText('Keep typing').waitFor()
  // Between letters that come one by one a busy machine can pause for long enough to be asked.
  await field.evaluate(() => {
    for (const letter of 'afe') document.execCommand('insertText', false, letter)
  })
  await page.getByText('Search results').waitFor()
  await options().nth(19).scrollIntoViewIfNeeded()
  await expect.poll(() => options().count()).toBe(40)
  await options().nth(39).scrollIntoViewIfNeeded()
  await expect.poll(() => options().count()).toBe(50)
  expect(await searches()).toEqual([
    ['', 'all', 'newest', null],
    ['kafe', 'all', 'relevance', null],
    ['kafe', 'all', 'relevance', '20'],
    ['kafe', 'all', 'relevance', '40'],
  ])
  expect(await options().first().locator('mark').allInnerTexts()).toEqual(['Kafe'])
  expect(await options().first().innerText()).toContain('12. In İstanbul, a café.')

  await field.fill('nothing')
  await page.getByRole('button', { name: 'Clear search' }).click()
  await page.getByText('Recent', { exact: true }).waitFor()
  expect(await field.evaluate((element) => element === document.activeElement)).toBe(true)
})

test('the arrows move through the results, on a tab through the tabs, and Enter opens what is marked', async () => {
  await page.getByRole('button', { name: 'Search' }).click()
  await options().first().waitFor()
  await page.keyboard.press('ArrowDown')
  expect(await selected()).toBe('moment:m1')
  await page.keyboard.press('Tab')
  await page.keyboard.press('ArrowRight')
  await expect.poll(async () => (await searches()).at(-1)).toEqual(['', 'moments', 'newest', null])
  await expect.poll(selected).toBe('moment:m0')
  await page.getByRole('combobox').press('ArrowUp')
  expect(await selected()).toBe('moment:m19')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.url()).toContain('#/moment/m19')
  await page.getByRole('dialog', { name: 'Search your journal' }).waitFor({ state: 'detached' })
  await page.getByRole('dialog', { name: 'Moment details' }).waitFor()

  await page.keyboard.press('Escape')
  await expect.poll(() => page.url()).toContain('#/home')
})

test('who begins a chat instead of searching writes in it', async () => {
  await page.keyboard.press('Control+K')
  await options().first().waitFor()
  await page.keyboard.press('Control+n')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.locator('.bn-editor:focus').waitFor()
})

test('whoever looks something up writes on where they were', async () => {
  await page.evaluate(() => Object.assign(location, { hash: '#/journal' }))
  const text = page.locator('.bn-editor')
  await text.click()
  const hasFocus = () => text.evaluate((element) => element === document.activeElement)
  for (const shortcut of ['Control+k', 'Control+f']) {
    await page.keyboard.press(shortcut)
    await page.keyboard.type('kafe')
    expect(await hasFocus()).toBe(false)
    await page.keyboard.press('Escape')
    await expect.poll(hasFocus).toBe(true)
  }
})

test('the second half of a double click reaches nothing that has opened under the pointer', async () => {
  await page.evaluate(() => {
    Object.assign(globalThis, { presses: 0 })
    document.addEventListener('mousedown', () =>
      Object.assign(globalThis, { presses: Reflect.get(globalThis, 'presses') + 1 }),
    )
  })
  const presses = () => page.evaluate<number>('presses')
  await page.getByRole('button', { name: 'Search' }).dblclick()
  await options().nth(2).click()
  await page.getByRole('dialog', { name: 'Moment details' }).waitFor()
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  expect(await presses()).toBe(3)
  await page.getByRole('heading', { name: 'Kafe' }).dblclick()
  expect(await presses()).toBe(5)
})

test('a change of the journal makes what was found old', async () => {
  await page.keyboard.press('Control+k')
  await options().first().waitFor()
  await page.evaluate(() => (Reflect.get(globalThis, 'fakeBridge') as FakeBridge).notify('db:changeLogs:written'))
  await expect.poll(async () => (await searches()).length).toBe(2)
})

const count = () => page.getByRole('search').locator('[aria-live]').innerText()

/** The marked letters, as the browser has them. */
const highlighted = (name: string) =>
  page.evaluate((key) => [...(CSS.highlights.get(key) ?? [])].map((range) => (range as Range).toString()), name)

test('what is found in the page is marked where it stands, and one steps through it', async () => {
  await page.evaluate(() => location.assign('#/journal?date=2024-03-05'))
  await page.getByText('In İstanbul').waitFor()
  await page.keyboard.press('Control+f')
  await page.keyboard.type('KAFE')
  await expect.poll(() => highlighted('orvale-find')).toEqual(['kafe', 'kafe'])
  expect(await count()).toBe('1 of 2')
  await page.keyboard.press('Shift+Enter')
  expect(await count()).toBe('2 of 2')
  expect(await highlighted('orvale-find-active')).toEqual(['kafe'])

  await page.keyboard.press('Control+a')
  await page.keyboard.type('kafé')
  await expect.poll(count).toBe('0 of 0')
  await page.keyboard.press('Escape')
  expect(await highlighted('orvale-find')).toEqual([])
  await page.evaluate(() => location.assign('#/home'))
  await page.getByRole('button', { name: 'Open journal' }).waitFor()
  await page.keyboard.press('Control+f')
  expect(await page.getByRole('search').count()).toBe(0)
})

test('the find bar lies above a peek, whichever was there first, and leaves it open', async () => {
  await page.evaluate(() => location.assign('#/journal?date=2024-03-05'))
  await page.getByText('In İstanbul').waitFor()
  await page.keyboard.press('Control+f')
  await page.keyboard.type('kafe')
  await page.keyboard.press('Control+k')
  await options().first().click()
  const peek = page.getByRole('dialog', { name: 'Moment details' })
  await peek.getByRole('heading', { name: 'Kafe' }).waitFor()
  await page.getByRole('button', { name: 'Next result', includeHidden: true }).click()
  await page.keyboard.press('Control+f')
  await page.keyboard.type('KAFE')
  await expect.poll(count).toMatch(/^1 of [12]$/)
  await page.keyboard.press('Escape')
  await page.getByRole('search', { includeHidden: true }).waitFor({ state: 'detached' })
  expect(await peek.count()).toBe(1)

  await page.keyboard.press('Control+k')
  await options().first().waitFor()
  await page.keyboard.press('Escape')
  await options().first().waitFor({ state: 'detached' })
  expect(await peek.count()).toBe(1)
  await page.keyboard.press('Escape')
  await peek.waitFor({ state: 'detached' })
})
