/*
 * Drives the built page in a browser and checks the frame around the pages: pinned items, peeks,
 * thread deletion, the sidebar, shortcuts and breadcrumbs. Each test gets a fresh page at `#/home`
 * whose database calls are answered by fakes. Two of those answers stay pending until a test
 * settles them through a function left on `globalThis`, which lets the test look at the window in
 * between.
 */
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { useBuiltPage } from '#dev/test-page.ts'
import type { FakeBridge } from '../testing/fake-bridge.ts'

const openPage = await useBuiltPage('testing/page.html')
let page: Page

// Vitest runs the returned function after the test, so each page is closed before the next one is
// opened.
beforeEach(async () => {
  page = await openPage({ hash: '#/home', before: pinThreeThreads })
  return () => page.close()
})

/**
 * Prepares a journal with three pinned threads. This function runs in the browser, so it can't use anything from this
 * file.
 */
function pinThreeThreads() {
  const target = { item_type: 'thread', moment_id: null, chat_id: null, entry_date: null }
  // 'Lisbon', for example, becomes the pin 'pin of Lisbon' for thread 'Lisbon' at position 1. The
  // tests compare these ids and labels literally.
  const pins = ['Ana', 'Lisbon', 'Garden'].map((label, position) => ({
    ...target,
    id: `pin of ${label}`,
    thread_id: label,
    position,
    label,
  }))
  // `unpin` fails at once, while `reorder` and `delete` store their settling function when they
  // are called, so a test can use it only after the request was made. Names are padded with
  // spaces, and 'nameless' gets nothing but spaces, to cover trimming and the fallback title.
  Object.assign(globalThis, {
    fakeAnswers: {
      'db:pinned:list': () => pins,
      'db:pinned:unpin': () => Promise.reject(new Error('The journal is busy')),
      'db:pinned:reorder': () => new Promise((_, reject) => Object.assign(globalThis, { rejectReorder: reject })),
      'db:threads:getDetailById': (id: string) => ({ id, name: id === 'nameless' ? '  ' : ` ${id} ` }),
      'db:threads:delete': () => new Promise((resolve) => Object.assign(globalThis, { finishDeletion: resolve })),
    },
  })
}

/**
 * A function rather than a constant, because `page` is replaced before each test.
 */
const pins = () => page.locator('aside li')
const reorderRequests = () =>
  page.evaluate(() => (Reflect.get(globalThis, 'fakeBridge') as FakeBridge).callsOf('db:pinned:reorder'))

test('moves pinned items by mouse and keyboard, and restores their order if it could not be saved', async () => {
  // Both boxes are measured before the drag, since the items move during it.
  const [first, third] = [await pins().nth(0).boundingBox(), await pins().nth(2).boundingBox()]
  if (!first || !third) throw new Error('The pinned items are not visible')
  await page.mouse.move(third.x + 40, third.y + 16)
  await page.mouse.down()
  // The steps send several mouse moves on the way instead of a single jump, as a real drag would.
  await page.mouse.move(first.x + 40, first.y + 12, { steps: 5 })
  await page.mouse.up()
  await expect.poll(() => pins().allInnerTexts()).toEqual(['Garden', 'Ana', 'Lisbon'])
  expect(await reorderRequests()).toEqual([[{ orderedIds: ['pin of Garden', 'pin of Ana', 'pin of Lisbon'] }]])
  // The request is rejected only after the new order was seen. This proves that the list changes
  // before the save is answered and goes back when it fails.
  await page.evaluate(() => Reflect.get(globalThis, 'rejectReorder')())
  await expect.poll(() => pins().allInnerTexts()).toEqual(['Ana', 'Lisbon', 'Garden'])

  await page.getByRole('button', { name: 'Ana', exact: true }).press('Space')
  // The announcement only has to be in the DOM, as text for screen readers need not be visible.
  await page.getByText('Moving Ana, 1 of 3.').waitFor({ state: 'attached' })
  // dnd-kit only listens for arrow keys after a timeout of 0 ms
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve)))
  await page.keyboard.press('ArrowDown')
  await page.getByText('Moving Ana, 2 of 3.').waitFor({ state: 'attached' })
  await page.keyboard.press('Space')
  // The second reorder request is never settled, so nothing puts the old order back here.
  await expect.poll(() => pins().allInnerTexts()).toEqual(['Lisbon', 'Ana', 'Garden'])
  // Space picks the item up and drops it, and must not also open the peek that a click on the same
  // button opens.
  expect(await page.getByRole('dialog').count()).toBe(0)
})

test('shows an error and keeps the pinned item if it could not be unpinned', async () => {
  await page.getByRole('button', { name: 'Unpin Ana' }).press('Enter')
  // Waiting for the alert first makes sure that the failure has been handled before the list is
  // read.
  await page.getByRole('alert').getByText("Couldn't update this pin.").waitFor()
  expect(await pins().allInnerTexts()).toEqual(['Ana', 'Lisbon', 'Garden'])
})

test('reopens a peek after a reload, but shows the full page if its URL is opened in a new window', async () => {
  await page.getByRole('button', { name: 'Ana', exact: true }).click()
  const peek = page.getByRole('dialog', { name: 'Thread details' })
  await peek.waitFor()
  const peekUrl = page.url()
  expect(peekUrl).toContain('#/thread/Ana')

  // A reload keeps the history entry of the tab, while the new page below receives nothing but the
  // hash. The same URL must therefore lead to two different views.
  await page.reload()
  await peek.waitFor()
  await page.keyboard.press('Escape')
  await peek.waitFor({ state: 'detached' })
  await expect.poll(() => page.url()).toContain('#/home')

  const newPage = await openPage({ hash: new URL(peekUrl).hash, before: pinThreeThreads })
  await newPage.getByRole('heading', { name: 'Ana', level: 1 }).waitFor()
  expect(await newPage.getByRole('dialog').count()).toBe(0)
  await newPage.close()
})

test('leaves the page of a deleted thread, even if the dialog was closed during the deletion', async () => {
  await page.evaluate(() => location.assign('#/thread/Ana'))
  await page.getByRole('button', { name: 'More thread actions' }).click()
  await page.getByRole('menuitem', { name: 'Delete thread' }).click()
  await page.getByRole('button', { name: 'Delete', exact: true }).press('Enter')
  const deletingButton = page.getByRole('button', { name: 'Deleting...' })
  await deletingButton.waitFor()
  // The button must keep the focus while the deletion is pending, even though its label has
  // changed.
  expect(await deletingButton.evaluate((button) => button === document.activeElement)).toBe(true)

  await page.keyboard.press('Escape')
  await deletingButton.waitFor({ state: 'detached' })
  // The deletion finishes only now, with the dialog already gone, so leaving the page can't depend
  // on the dialog still being there.
  await page.evaluate(() => Reflect.get(globalThis, 'finishDeletion')({ relationsDeleted: 0 }))
  await expect.poll(() => page.url()).toContain('#/threads')
})

test('closes and opens the sidebar with Control+S, and hides its links while it is closed', async () => {
  const home = page.getByRole('link', { name: 'Home' })
  await home.waitFor()
  await page.keyboard.press('Control+s')
  // A role locator skips elements that are hidden from assistive technology, so this also passes
  // if the link stays in the DOM but is hidden.
  await home.waitFor({ state: 'detached' })
  await page.keyboard.press('Control+s')
  await home.waitFor()
})

test('shortcuts work with Cyrillic, Hebrew, Arabic and Greek keyboards', async () => {
  // `key` is the letter of the keyboard layout and `code` the physical key, so 'ы' with 'KeyS'
  // must act like Control+S. The event has to bubble from the body to reach listeners on the
  // window.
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
  // Finding the field proves that the shortcut opened the bar. Escape closes it before the next
  // shortcut.
  await page.getByRole('textbox', { name: 'Find' }).press('Escape')
  await press('κ', 'KeyK')
  await page.getByRole('dialog', { name: 'Search your journal' }).waitFor()
})

test.each([
  ['/journal?date=2025-03-03', 'Journal\nMonday, March 3, 2025'],
  ['/thread/Ana', 'Threads\nAna'],
  ['/thread/nameless', 'Threads\nUntitled thread'],
])('the breadcrumb of %s is %j', async (path, breadcrumb) => {
  // Only the hash changes, so the app navigates without loading the page again. For
  // '/thread/nameless' the fake name is blank, which gives 'Untitled thread' on the second line.
  await page.evaluate((hash) => location.assign(hash), `#${path}`)
  await expect.poll(() => page.getByRole('navigation', { name: 'breadcrumb' }).innerText()).toBe(breadcrumb)
})
