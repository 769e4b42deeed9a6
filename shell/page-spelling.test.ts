import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { ShellWindow } from './shell.ts'
import { startTestShell } from './test-shell.ts'

const ownWords = new Set<string>()
const checkedWords: string[] = []
const { shell, openWindow, closeShell } = startTestShell(
  { '/': '<title>Test</title><div id=text contenteditable></div><textarea id=field></textarea>' },
  {
    checkWords(words) {
      checkedWords.push(...words)
      return words.filter((word) => word.startsWith('mis') && !ownWords.has(word))
    },
  },
)

let window: ShellWindow
let page: Page
beforeAll(async () => {
  const opened = await openWindow()
  window = opened.window
  page = opened.page
})
afterAll(closeShell)
beforeEach(() => void checkedWords.splice(0))

const underlined = () => page.evaluate("[...CSS.highlights.get('shell-misspelled')].map(String)")
const write = (html: string) => page.evaluate(`document.querySelector('#text').innerHTML = ${JSON.stringify(html)}`)

test('underlines visible misspelled words, and checks nothing but words', async () => {
  await write(`A mispeled <b>wrod misstake</b>, see www.misc.org or me@mis.com, 日記
    <i contenteditable=false>misfit</i><i spellcheck=false>miscode</i><p style="margin-top:5000px">misplaced`)
  await expect.poll(underlined).toEqual(['mispeled', 'misstake'])
  expect(checkedWords.sort()).toEqual(['mispeled', 'misstake', 'or', 'see', 'wrod'])
})

test('does not underline a word that is still being typed', async () => {
  await write('')
  await page.click('#text')
  await page.keyboard.type('Well misst')
  await expect.poll(() => checkedWords).toContain('misst')
  await page.keyboard.type('ep')
  await expect.poll(() => checkedWords).toContain('misstep')
  expect(await underlined()).toEqual([])
  await page.keyboard.type(' on')
  await expect.poll(underlined).toEqual(['misstep'])
})

test('removes the underline of a word that the user adds to the dictionary', async () => {
  await write('misanthropy')
  await expect.poll(underlined).toEqual(['misanthropy'])
  ownWords.add('misanthropy')
  shell.recheckSpelling()
  await expect.poll(underlined).toEqual([])
})

test.each([
  ['#text', 'innerText'],
  ['#field', 'value'],
])('reports and replaces a right-clicked word in %s', async (selector, property) => {
  const text = () => page.evaluate(`document.querySelector('${selector}').${property}`)
  await page.evaluate(`document.querySelector('${selector}').${property} = 'mistek of one day'`)
  const clicked = new Promise((resolve) => window.on('misspelled-word', resolve))
  await page.click(selector, { button: 'right', position: { x: 20, y: 8 } })
  expect(await clicked).toMatchObject({ word: 'mistek' })
  await window.replaceClickedWord('fine')
  expect(await text()).toBe('fine of one day')
  await page.keyboard.press('Control+z')
  expect(await text()).toBe('mistek of one day')
})

test('does not replace a word that is no longer there', async () => {
  await write('misfire in the middle')
  const clicked = new Promise((resolve) => window.on('misspelled-word', resolve))
  await page.click('#text', { button: 'right', position: { x: 20, y: 8 } })
  await clicked
  await write('Another text')
  await window.replaceClickedWord('fine')
  expect(await page.evaluate("document.querySelector('#text').innerText")).toBe('Another text')
})
