import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { MessageBox, ShellWindow } from './shell.ts'
import { startTestShell } from './test-shell.ts'

const notShown: MessageBox[] = []
let onPageStuck: () => void
const { shell, openWindow, closeShell } = startTestShell(
  { '/': '<title>Test</title><button id=under autofocus onclick="clicks++">Under</button><script>clicks = 0</script>' },
  { onMessageBoxNotShown: (box) => notShown.push(box), handleMessage: () => onPageStuck() },
)

const quit: MessageBox = {
  message: 'Quit?',
  detail: 'Something is still running.',
  buttons: ['Cancel', 'Quit'],
  defaultButton: 0,
  cancelButton: 0,
}

let window: ShellWindow
let page: Page
beforeAll(async () => {
  const opened = await openWindow()
  window = opened.window
  page = opened.page
})
afterAll(closeShell)
beforeEach(() => page.focus('#under'))

test.each([
  ['the focused button', ['Enter'], 0],
  ['the next button after an arrow key', ['ArrowRight', 'Enter'], 1],
  ['the next button after Tab', ['Tab', 'Space'], 1],
  ['the cancel button after Escape', ['Tab', 'Escape'], 0],
])('a message box returns %s', async (_case, keys, choice) => {
  const answer = shell.dialogs.messageBox(window, quit)
  await page.getByRole('alertdialog', { name: 'Quit?' }).waitFor()
  for (const key of keys) await page.keyboard.press(key)
  expect(await answer).toBe(choice)
  expect(await page.evaluate('document.activeElement.id + clicks')).toBe('under0')
})

test('a disabled window only accepts input in its message box', async () => {
  window.setEnabled(false)
  const answer = shell.dialogs.messageBox(window, quit)
  await page.getByRole('button', { name: 'Quit' }).waitFor()
  await page.mouse.click(20, 20)
  await page.getByRole('button', { name: 'Quit' }).click()
  expect(await answer).toBe(1)
  await page.mouse.click(20, 20)
  window.setEnabled(true)
  expect(await page.evaluate('clicks')).toBe(0)
})

test.each([
  ['a click on an item', (page: Page) => page.getByRole('menuitem', { name: 'Rename' }).click(), 1],
  ['the keys End and Enter', (page: Page) => page.keyboard.press('End').then(() => page.keyboard.press('Enter')), 2],
  ['a click outside', (page: Page) => page.mouse.click(20, 20), null],
  ['Escape', (page: Page) => page.keyboard.press('Escape'), null],
])('a menu returns the choice after %s', async (_case, choose, choice) => {
  await page.mouse.click(900, 650, { button: 'right' })
  const answer = shell.dialogs.menu(window, ['Pin', 'Rename', 'Delete'])
  const menu = page.getByRole('menu')
  await menu.waitFor()
  const box = await menu.boundingBox()
  expect(box && box.x + box.width <= 1000 && box.y + box.height <= 700).toBe(true)
  await choose(page)
  expect(await answer).toBe(choice)
  expect(await page.evaluate('clicks')).toBe(0)
})

test('a message box that a stuck page cannot show counts as cancelled', async () => {
  const stuck = new Promise<void>((resolve) => {
    onPageStuck = resolve
  })
  void page.evaluate("ipc.send('stuck'); for (const end = Date.now() + 2000; Date.now() < end; );")
  await stuck
  expect(await shell.dialogs.messageBox(window, quit)).toBe(0)
  expect(notShown).toEqual([quit])
  // The page needs a moment to remove the message box after it can draw again.
  await expect.poll(() => page.getByRole('alertdialog').count()).toBe(0)
})
