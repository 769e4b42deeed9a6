import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { MessageBox, ShellWindow } from './shell.ts'
import { startTestShell } from './test-shell.ts'

const unshown: MessageBox[] = []
let pageIsStuck: () => void
const { shell, open, end } = startTestShell(
  { '/': '<title>Test</title><button id=under autofocus onclick="clicks++">Under</button><script>clicks = 0</script>' },
  { onUnshownBox: (box) => unshown.push(box), message: () => pageIsStuck() },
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
  const opened = await open()
  window = opened.window
  page = opened.page
})
afterAll(end)
beforeEach(() => page.focus('#under'))

test.each([
  ['the focused button', ['Enter'], 0],
  ['the next one', ['ArrowRight', 'Enter'], 1],
  ['the next one by Tab', ['Tab', 'Space'], 1],
  ['the cancel button by Escape', ['Tab', 'Escape'], 0],
])('a message box answers %s', async (_case, keys, choice) => {
  const answer = shell.dialogs.messageBox(window, quit)
  await page.getByRole('alertdialog', { name: 'Quit?' }).waitFor()
  for (const key of keys) await page.keyboard.press(key)
  expect(await answer).toBe(choice)
  expect(await page.evaluate('document.activeElement.id + clicks')).toBe('under0')
})

test('a message box over a disabled window can be answered, and nothing else', async () => {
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
  ['the keyboard', (page: Page) => page.keyboard.press('End').then(() => page.keyboard.press('Enter')), 2],
  ['a click beside it', (page: Page) => page.mouse.click(20, 20), null],
  ['Escape', (page: Page) => page.keyboard.press('Escape'), null],
])('a menu answers %s', async (_case, choose, choice) => {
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

test('a stuck page does not swallow the question', async () => {
  const stuck = new Promise<void>((resolve) => {
    pageIsStuck = resolve
  })
  void page.evaluate("ipc.send('stuck'); for (const end = Date.now() + 2000; Date.now() < end; );")
  await stuck
  expect(await shell.dialogs.messageBox(window, quit)).toBe(0)
  expect(unshown).toEqual([quit])
  // Once it can draw again, the page may still be taking it back.
  await expect.poll(() => page.getByRole('alertdialog').count()).toBe(0)
})
