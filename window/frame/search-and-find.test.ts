import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { useBuiltPage } from '#dev/test-page.ts'
import type { SearchOptions } from '#shared/search.ts'
import type { FakeBridge } from '../testing/fake-bridge.ts'

const openPage = await useBuiltPage('testing/page.html')
let page: Page

beforeEach(async () => {
  page = await openPage({ hash: '#/home', before: fakeJournal })
  await page.getByRole('button', { name: 'Open journal' }).waitFor()
  return () => page.close()
})

/**
 * Prepares a journal in which almost every search finds fifty moments, in pages of twenty. This function runs in the
 * browser, so it can't use anything from this file.
 */
function fakeJournal() {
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

const searchRequests = () =>
  page.evaluate(() =>
    (Reflect.get(globalThis, 'fakeBridge') as FakeBridge)
      .callsOf('search:query')
      .map(([options]) => options as SearchOptions)
      .map(({ term, type, sort, cursor }) => [term, type, sort, cursor]),
  )
const options = () => page.getByRole('option')
const selectedOption = () => page.locator('[role=option][data-selected=true]').getAttribute('data-value')

test('searches once for the typed text, and loads more results while the user scrolls', async () => {
  await page.keyboard.press('Control+K')
  const field = page.getByRole('combobox')
  await options().first().waitFor()
  await field.fill('k')
  await page.getByText('Keep typing').waitFor()
  // Insert all letters at once. If they were typed one by one, a slow machine could start a search between two letters.
  await field.evaluate(() => {
    for (const letter of 'afe') document.execCommand('insertText', false, letter)
  })
  await page.getByText('Search results').waitFor()
  await options().nth(19).scrollIntoViewIfNeeded()
  await expect.poll(() => options().count()).toBe(40)
  await options().nth(39).scrollIntoViewIfNeeded()
  await expect.poll(() => options().count()).toBe(50)
  expect(await searchRequests()).toEqual([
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

test('arrow keys select a result or a tab, and Enter opens the selected result', async () => {
  await page.getByRole('button', { name: 'Search' }).click()
  await options().first().waitFor()
  await page.keyboard.press('ArrowDown')
  expect(await selectedOption()).toBe('moment:m1')
  await page.keyboard.press('Tab')
  await page.keyboard.press('ArrowRight')
  await expect.poll(async () => (await searchRequests()).at(-1)).toEqual(['', 'moments', 'newest', null])
  await expect.poll(selectedOption).toBe('moment:m0')
  await page.getByRole('combobox').press('ArrowUp')
  expect(await selectedOption()).toBe('moment:m19')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.url()).toContain('#/moment/m19')
  await page.getByRole('dialog', { name: 'Search your journal' }).waitFor({ state: 'detached' })
  await page.getByRole('dialog', { name: 'Moment details' }).waitFor()

  await page.keyboard.press('Escape')
  await expect.poll(() => page.url()).toContain('#/home')
})

test('closes the search and focuses the text field of a new chat after Control+N', async () => {
  await page.keyboard.press('Control+K')
  await options().first().waitFor()
  await page.keyboard.press('Control+n')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.locator('.bn-editor:focus').waitFor()
})

test('returns the focus to the entry when the search or the find bar closes', async () => {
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

test('ignores the second click of a double click if the first one has opened a dialog', async () => {
  await page.evaluate(() => {
    Object.assign(globalThis, { presses: 0 })
    document.addEventListener('mousedown', () =>
      Object.assign(globalThis, { presses: Reflect.get(globalThis, 'presses') + 1 }),
    )
  })
  const mouseDownCount = () => page.evaluate<number>('presses')
  await page.getByRole('button', { name: 'Search' }).dblclick()
  await options().nth(2).click()
  await page.getByRole('dialog', { name: 'Moment details' }).waitFor()
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  expect(await mouseDownCount()).toBe(3)
  await page.getByRole('heading', { name: 'Kafe' }).dblclick()
  expect(await mouseDownCount()).toBe(5)
})

test('searches again after a change of the journal', async () => {
  await page.keyboard.press('Control+k')
  await options().first().waitFor()
  await page.evaluate(() => (Reflect.get(globalThis, 'fakeBridge') as FakeBridge).notify('db:changeLogs:written'))
  await expect.poll(async () => (await searchRequests()).length).toBe(2)
})

const matchCount = () => page.getByRole('search').locator('[aria-live]').innerText()

/** Returns the texts that the browser highlights under this name. */
const highlightedTexts = (name: string) =>
  page.evaluate((key) => [...(CSS.highlights.get(key) ?? [])].map((range) => (range as Range).toString()), name)

test('highlights all matches on the page, and selects one after the other', async () => {
  await page.evaluate(() => location.assign('#/journal?date=2024-03-05'))
  await page.getByText('In İstanbul').waitFor()
  await page.keyboard.press('Control+f')
  await page.keyboard.type('KAFE')
  await expect.poll(() => highlightedTexts('orvale-find')).toEqual(['kafe', 'kafe'])
  expect(await matchCount()).toBe('1 of 2')
  await page.keyboard.press('Shift+Enter')
  expect(await matchCount()).toBe('2 of 2')
  expect(await highlightedTexts('orvale-find-active')).toEqual(['kafe'])

  await page.keyboard.press('Control+a')
  await page.keyboard.type('kafé')
  await expect.poll(matchCount).toBe('0 of 0')
  await page.keyboard.press('Escape')
  expect(await highlightedTexts('orvale-find')).toEqual([])
  await page.evaluate(() => location.assign('#/home'))
  await page.getByRole('button', { name: 'Open journal' }).waitFor()
  await page.keyboard.press('Control+f')
  expect(await page.getByRole('search').count()).toBe(0)
})

test('Escape closes the find bar or the search, but not the peek below', async () => {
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
  await expect.poll(matchCount).toMatch(/^1 of [12]$/)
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
