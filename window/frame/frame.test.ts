import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { useBuiltPage } from '#dev/test-page.ts'
import type { FakeBridge } from '../testing/fake-bridge.ts'

const openPage = await useBuiltPage('testing/page.html')
let page: Page

beforeEach(async () => {
  page = await openPage({ hash: '#/home', before: pinThreeThreads })
  return () => page.close()
})

/** Runs in the page. */
function pinThreeThreads() {
  const target = { item_type: 'thread', moment_id: null, chat_id: null, entry_date: null }
  const pins = ['Ana', 'Lisbon', 'Garden'].map((label, position) => ({
    ...target,
    id: `pin of ${label}`,
    thread_id: label,
    position,
    label,
  }))
  Object.assign(globalThis, {
    fakeAnswers: {
      'db:pinned:list': () => pins,
      'db:pinned:unpin': () => Promise.reject(new Error('The journal is busy')),
      'db:pinned:reorder': () => new Promise((_, reject) => Object.assign(globalThis, { refuse: reject })),
      'db:threads:getDetailById': (id: string) => ({ id, name: id === 'nameless' ? '  ' : ` ${id} ` }),
      'db:threads:delete': () => new Promise((resolve) => Object.assign(globalThis, { answerDeletion: resolve })),
    },
  })
}

const pins = () => page.locator('aside li')
const reorders = () =>
  page.evaluate(() => (Reflect.get(globalThis, 'fakeBridge') as FakeBridge).callsOf('db:pinned:reorder'))

test('pins are moved by mouse and by keyboard, and go back when the order could not be kept', async () => {
  const [first, third] = [await pins().nth(0).boundingBox(), await pins().nth(2).boundingBox()]
  if (!first || !third) throw new Error('The pins are not in view')
  await page.mouse.move(third.x + 40, third.y + 16)
  await page.mouse.down()
  await page.mouse.move(first.x + 40, first.y + 12, { steps: 5 })
  await page.mouse.up()
  await expect.poll(() => pins().allInnerTexts()).toEqual(['Garden', 'Ana', 'Lisbon'])
  expect(await reorders()).toEqual([[{ orderedIds: ['pin of Garden', 'pin of Ana', 'pin of Lisbon'] }]])
  await page.evaluate(() => Reflect.get(globalThis, 'refuse')())
  await expect.poll(() => pins().allInnerTexts()).toEqual(['Ana', 'Lisbon', 'Garden'])

  await page.getByRole('button', { name: 'Ana', exact: true }).press('Space')
  await page.getByText('Moving Ana, 1 of 3.').waitFor({ state: 'attached' })
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve))) // the arrows count from the next task on
  await page.keyboard.press('ArrowDown')
  await page.getByText('Moving Ana, 2 of 3.').waitFor({ state: 'attached' })
  await page.keyboard.press('Space')
  await expect.poll(() => pins().allInnerTexts()).toEqual(['Lisbon', 'Ana', 'Garden'])
  expect(await page.getByRole('dialog').count()).toBe(0)
})

test('a pin that could not be taken off stays, and says so', async () => {
  await page.getByRole('button', { name: 'Unpin Ana' }).press('Enter')
  await page.getByRole('alert').getByText("Couldn't update this pin.").waitFor()
  expect(await pins().allInnerTexts()).toEqual(['Ana', 'Lisbon', 'Garden'])
})

test('a peek outlives a reload; its address opened afresh is the page of the item', async () => {
  await page.getByRole('button', { name: 'Ana', exact: true }).click()
  const peek = page.getByRole('dialog', { name: 'Thread details' })
  await peek.waitFor()
  const address = page.url()
  expect(address).toContain('#/thread/Ana')

  await page.reload()
  await peek.waitFor()
  await page.keyboard.press('Escape')
  await peek.waitFor({ state: 'detached' })
  await expect.poll(() => page.url()).toContain('#/home')

  const afresh = await openPage({ hash: new URL(address).hash, before: pinThreeThreads })
  await afresh.getByRole('heading', { name: 'Ana', level: 1 }).waitFor()
  expect(await afresh.getByRole('dialog').count()).toBe(0)
  await afresh.close()
})

test('a deleted thread takes its page along, also when its dialog was closed before the answer', async () => {
  await page.evaluate(() => location.assign('#/thread/Ana'))
  await page.getByRole('button', { name: 'More thread actions' }).click()
  await page.getByRole('menuitem', { name: 'Delete thread' }).click()
  await page.getByRole('button', { name: 'Delete', exact: true }).press('Enter')
  const busy = page.getByRole('button', { name: 'Deleting...' })
  await busy.waitFor()
  expect(await busy.evaluate((button) => button === document.activeElement)).toBe(true)

  await page.keyboard.press('Escape')
  await busy.waitFor({ state: 'detached' })
  await page.evaluate(() => Reflect.get(globalThis, 'answerDeletion')({ relationsDeleted: 0 }))
  await expect.poll(() => page.url()).toContain('#/threads')
})

test('the sidebar follows its shortcut, and closed it is out of reach', async () => {
  const home = page.getByRole('link', { name: 'Home' })
  await home.waitFor()
  await page.keyboard.press('Control+s')
  await home.waitFor({ state: 'detached' })
  await page.keyboard.press('Control+s')
  await home.waitFor()
})

test('shortcuts work on keyboards that write other scripts', async () => {
  const press = (key: string, code: string) =>
    page.evaluate(
      (init) => document.body.dispatchEvent(new KeyboardEvent('keydown', { ...init, ctrlKey: true, bubbles: true })),
      { key, code },
    )
  const home = page.getByRole('link', { name: 'Home' })
  await home.waitFor()
  await press('ы', 'KeyS')
  await home.waitFor({ state: 'detached' })
  await press('מ', 'KeyN')
  await expect.poll(() => page.url()).toContain('#/reflect')
  await press('б', 'Comma')
  await expect.poll(() => page.url()).toContain('#/settings')
  await press('ب', 'KeyF')
  await page.getByRole('textbox', { name: 'Find' }).press('Escape')
  await press('κ', 'KeyK')
  await page.getByRole('dialog', { name: 'Search your journal' }).waitFor()
})

test.each([
  ['/journal?date=2025-03-03', 'Journal\nMonday, March 3, 2025'],
  ['/thread/Ana', 'Threads\nAna'],
  ['/thread/nameless', 'Threads\nUntitled thread'],
])('%s stands at "%s"', async (address, trail) => {
  await page.evaluate((hash) => location.assign(hash), `#${address}`)
  await expect.poll(() => page.getByRole('navigation', { name: 'breadcrumb' }).innerText()).toBe(trail)
})
