import type { Locator, Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import { LINES_WITH_SPECIAL_CHARACTERS } from '#dev/special-characters.ts'
import { useBuiltPage } from '#dev/test-page.ts'
import { contentToText, type EntryBlock, walkBlocks } from '#shared/entry-document.ts'

// Runs in a real browser, which has a real cursor, selection, clipboard and scrolling. React runs in strict mode, which
// mounts every component twice.
const openPage = await useBuiltPage('testing/editor.html')
let page: Page

beforeEach(async () => {
  page = await openPage()
  return () => page.close()
})

const IMAGE_URL = 'orvale-attachment:3f1f0a52-6a0c-4c4e-9a3f-0123456789ab'
const paragraph = (content = '') => ({ type: 'paragraph', content })
const imageBlock = { type: 'image', props: { url: IMAGE_URL, name: 'photo' } }

/** Shows a document, puts the cursor at its end and types the text. */
async function openAndType(day: object[], text = '') {
  await page.evaluate((day) => Reflect.get(window, 'journalEditor').show(day), day)
  await typeAfter(page.locator('.bn-inline-content').last(), text)
}

async function typeAfter(element: Locator, text: string) {
  await element.click({ position: { x: 1, y: 4 } }) // the rest of the line may lie under a panel
  // There is no key for this in a headless browser, where shortcuts of the desktop don't work.
  await element.evaluate((element) => {
    getSelection()?.selectAllChildren(element)
    getSelection()?.collapseToEnd()
  })
  await page.keyboard.type(text)
}

/** Returns one string for each block: its text, or the name of an image, which is in brackets after the upload. */
async function readBlocks(): Promise<string[]> {
  const day = await page.evaluate<EntryBlock[]>(() => Reflect.get(window, 'journalEditor').handle.getContent())
  return [...walkBlocks(day)].map(({ type, props, content }) => {
    if (type === 'image') return props?.url ? `[${props.name}]` : `${props?.name}?`
    if (type === 'divider') return '---'
    return Array.isArray(content) ? contentToText(content) : `${type}`
  })
}

const mockUpload = (upload: (file: File) => Promise<void>) =>
  page.evaluate(`journalEditor.upload = ${upload.toString()}`)

interface Clipboard {
  files?: { name: string; type: string }[]
  text?: Record<string, string>
}

const paste = (clipboard: Clipboard) =>
  page.evaluate(({ files = [], text = {} }) => {
    const clipboardData = new DataTransfer()
    for (const { name, type } of files) clipboardData.items.add(new File(['image'], name, { type }))
    for (const [format, value] of Object.entries(text)) clipboardData.setData(format, value)
    document.activeElement?.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    )
  }, clipboard)

const pngFile = (name: string) => ({ name, type: 'image/png' })
const readProblems = () => page.getByRole('alert').allTextContents()

describe('replaceText', () => {
  const paragraphWithId = (id: string, content: string, rest = {}) => ({ id, type: 'paragraph', content, ...rest })
  const replaceText = (text: object[]) =>
    page.evaluate((text) => Reflect.get(window, 'journalEditor').handle.replaceText(text), text)

  test('changes the text around the cursor, which keeps its place, and can not be undone', async () => {
    await openAndType(
      [paragraphWithId('a', 'Up.'), paragraphWithId('b', 'Rain'), paragraphWithId('c', 'Gone.')],
      ' and',
    )
    await openAndType(
      [paragraphWithId('a', 'Up.'), paragraphWithId('gone', 'Gone.'), paragraphWithId('b', 'Rain')],
      ' an',
    )
    await replaceText([
      paragraphWithId('new', 'Sun.'),
      paragraphWithId('a', 'Up early.'),
      paragraphWithId('b', 'Heavy Rain an', { children: [paragraphWithId('child', 'Wind.')] }),
      { id: 'line', type: 'divider' },
      paragraphWithId('last', 'Bed.'),
    ])
    await page.keyboard.type('d hail')
    const expected = ['Sun.', 'Up early.', 'Heavy Rain and hail', 'Wind.', '---', 'Bed.']
    expect((await readBlocks()).slice(0, 6)).toEqual(expected)
    for (let times = 0; times < 5; times++) await page.keyboard.press('Control+z')
    expect((await readBlocks()).slice(0, 6)).toEqual(expected.with(2, 'Heavy Rain'))
  })

  test('keeps a table intact and the cursor in its cell', async () => {
    const table = (...rows: string[][]) => ({
      id: 't',
      type: 'table',
      content: { type: 'tableContent', rows: rows.map((cells) => ({ cells })) },
    })
    const readCells = () =>
      page
        .locator('.bn-editor tr')
        .evaluateAll((rows) => rows.map((row) => [...row.children].map((cell) => cell.textContent)))
    await openAndType([table(['Mon', '-'], ['Tue', 'swim'], ['Wed', '-']), paragraphWithId('a', 'Bed.')])
    await typeAfter(page.getByText('swim'), '')
    const newTexts = [
      'Mon run, Tue swim, Wed tea',
      'Sun -, Mon run, Tue swim!, Wed tea',
      'Sun - 7, Mon run 8, Tue swim!! 9, Wed - 10',
    ]
    for (const text of newTexts) {
      const rows = text.split(', ').map((row) => row.split(' '))
      await replaceText([table(...rows), paragraphWithId('a', 'Bed.')])
      expect(await readCells()).toEqual(rows)
      await page.keyboard.type('!')
      expect(await readCells()).toEqual(rows.map((row) => row.map((cell) => cell.replace(/^swim.*/, '$&!'))))
    }
  })

  test.each<[string, object[], string[]]>([
    [
      'a day with an empty line',
      [paragraphWithId('x', 'At sea.'), imageBlock, paragraphWithId('y', '')],
      ['At sea.', '[photo]', '!'],
    ],
    ['a day that ends with an image', [paragraphWithId('x', 'At sea.'), imageBlock], ['At sea.!', '[photo]']],
    ['only an image', [imageBlock], ['[photo]', '!']],
    [
      'an image above a line that has become a task',
      [imageBlock, paragraphWithId('a', '', { type: 'checkListItem' })],
      ['[photo]', '!'],
    ],
  ])('never selects an image: %s', async (_case, text, day) => {
    await openAndType([paragraphWithId('a', '')])
    await replaceText(text)
    expect(await page.locator('.ProseMirror-selectednode').count()).toBe(0)
    await page.keyboard.type('!')
    expect(await readBlocks()).toEqual(day)
  })

  test('refuses blocks of a newer version, and can empty the day', async () => {
    await openAndType([paragraphWithId('a', 'Up.')])
    expect(await replaceText([{ id: 'b', type: 'hologram' }])).toBe(false)
    expect(await readBlocks()).toContain('Up.')
    expect(await replaceText([])).toBe(true)
    expect(await readBlocks()).toEqual([''])
  })
})

describe('pasted images', () => {
  test('are added even if others fail, and the error stays visible while the user types', async () => {
    await page.clock.install()
    await openAndType([paragraph('words')])
    await page.clock.pauseAt(Date.now() + 60_000)
    await mockUpload(async (file) => {
      if (file.name === 'broken.png') throw new Error('broken')
    })
    await paste({
      files: [pngFile('one.png'), pngFile('broken.png'), { name: 'a.heic', type: 'image/heic' }, pngFile('four.png')],
    })
    const message = ['2 of 4 images could not be pasted. Use a JPEG, PNG, or WebP image up to 25 MB.']
    await expect.poll(readProblems).toEqual(message)
    expect(await readBlocks()).toEqual(['words', '[one.png]', '[four.png]'])

    await page.keyboard.type('!')
    expect(await readProblems()).toEqual(message)
    await page.clock.runFor(6000)
    await page.keyboard.type('!')
    await expect.poll(readProblems).toEqual([])
  })

  const webImage = { 'text/html': '<p>hi</p><img src="https://example.org/map.png">', 'text/plain': 'hi' }
  const unsupported = 'This clipboard does not include a supported JPEG, PNG, or WebP image.'
  const journalImage = { 'text/html': `<img src="${IMAGE_URL}" alt="own">` }
  const dataUrl = 'data:image/x-png;base64,iVBORw0KGgo='
  test.each<[string, Clipboard, string[], string[]]>([
    [
      'are refused if their type is not supported',
      { files: [{ name: 'a.gif', type: 'image/gif' }] },
      ['words'],
      [unsupported],
    ],
    ['are refused if only their URL was copied', { text: webImage }, ['words'], [unsupported]],
    ['keep their URL if they were copied from an entry', { text: journalImage }, ['words', '[own]', ''], []],
    [
      'are added without the other files',
      { files: [pngFile('a'), { name: 'IMG_2', type: '' }, { name: 'a.pdf', type: 'application/pdf' }] },
      ['words', '[a]'],
      ['2 of 3 files could not be pasted. Use a JPEG, PNG, or WebP image up to 25 MB.'],
    ],
    [
      'are added once if a web page contains them twice',
      { text: { 'text/html': `<img src="${dataUrl}"><img src="${dataUrl}"><img src="${dataUrl}%">` } },
      ['words', expect.stringMatching(/^\[pasted-image-\d+-1\.png\]$/)],
      ['1 of 2 images could not be pasted. Use a JPEG, PNG, or WebP image up to 25 MB.'],
    ],
    [
      'are ignored if they only show the copied text',
      { files: [pngFile('cells')], text: { 'text/html': '<b>cells</b>' } },
      ['wordscells'],
      [],
    ],
    [
      'are refused if they are other files',
      { files: [{ name: 'a.pdf', type: 'application/pdf' }] },
      ['words'],
      ['Use a JPEG, PNG, or WebP image.'],
    ],
  ])('%s', async (_case, clipboard, day, problems) => {
    await openAndType([paragraph('words')])
    await paste(clipboard)
    await expect.poll(readBlocks).toEqual(day)
    await expect.poll(readProblems).toEqual(problems)
  })

  test('disappear with one undo, even during the upload', async () => {
    await openAndType([paragraph('words'), paragraph()])
    await mockUpload((file) => new Promise((resolve) => Object.assign(window, { [file.name]: resolve })))
    await paste({ files: [pngFile('a')] })
    await expect.poll(readBlocks).toEqual(['words', 'a?', ''])
    await page.keyboard.press('Control+z')
    await page.evaluate('a()')
    expect(await readBlocks()).toEqual(['words', ''])

    await mockUpload(async () => {})
    await paste({ files: [pngFile('b')] })
    await expect.poll(readBlocks).toEqual(['words', '[b]', ''])
    await page.keyboard.press('Control+z')
    expect(await readBlocks()).toEqual(['words', ''])
  })
})

test('removing an image during its upload shows no error, and the next image is still uploaded', async () => {
  await openAndType([paragraph('words')])
  // The test rejects an upload itself, as the journal does if the image's block no longer exists.
  await mockUpload(
    (file) => new Promise((resolve, reject) => Object.assign(window, { [file.name]: { resolve, reject } })),
  )
  await paste({ files: [pngFile('a'), pngFile('b')] })
  await expect.poll(readBlocks).toEqual(['words', 'a?', 'b?'])
  await expect.poll(() => page.getByRole('button', { name: 'Adding image…' }).count()).toBe(2)
  await page.evaluate(() => {
    const { handle } = Reflect.get(window, 'journalEditor')
    handle.removeImages([handle.getContent()[1].id])
  })
  await page.evaluate('a.reject(new Error("gone"))')
  await page.waitForFunction('window.b')
  await page.evaluate('b.resolve()')
  await expect.poll(readBlocks).toEqual(['words', '[b]'])
  expect(await readProblems()).toEqual([])
})

test('adds an image only once if it is dropped below the text', async () => {
  await openAndType([paragraph('words')])
  await page.locator('.bn-editor').evaluate((editor) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File(['image'], 'a', { type: 'image/png' }))
    const { left, bottom } = editor.querySelector('.bn-inline-content')?.getBoundingClientRect() ?? new DOMRect()
    const place = { clientX: left, clientY: bottom + 100 }
    editor.dispatchEvent(new DragEvent('drop', { dataTransfer, ...place, bubbles: true, cancelable: true }))
  })
  await expect.poll(readBlocks).toEqual(['words', '[a]'])
})

test('keeps text that is nested under an image whose upload fails', async () => {
  await openAndType([paragraph('words'), paragraph()])
  await mockUpload((file) => new Promise((_resolve, reject) => Object.assign(window, { [file.name]: reject })))
  await paste({ files: [pngFile('a'), pngFile('b')] })
  await expect.poll(readBlocks).toEqual(['words', 'a?', 'b?', ''])
  await page.keyboard.press('Tab')
  await page.keyboard.type('mill')
  for (const name of ['a', 'b']) {
    await page.waitForFunction(`window.${name}`)
    await page.evaluate(`${name}(new Error('refused'))`)
  }
  await expect.poll(readBlocks).toEqual(['words', '', 'mill'])
})

test('shows an image in its block, even if the user types during the upload', async () => {
  await openAndType([{ type: 'image' }, paragraph('words')])
  await mockUpload((file) => new Promise((resolve) => Object.assign(window, { [file.name]: resolve })))
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Add image' }).click()
  await page.getByRole('button', { name: 'Upload image' }).click()
  await (await chooser).setFiles([{ name: 'late', mimeType: 'image/png', buffer: Buffer.from('image') }])
  await typeAfter(page.getByText('words'), '!')
  await page.waitForFunction('window.late')
  await page.evaluate('late()')
  await expect.poll(readBlocks).toEqual(['[late]', 'words!'])
})

test('restores the earlier image when its replacement is undone', async () => {
  await openAndType([{ type: 'image', props: { url: IMAGE_URL, name: 'earlier' } }, paragraph('words')])
  await page.locator('.bn-editor img').click()
  await page.getByRole('button', { name: 'Replace image' }).click()
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Upload image' }).click()
  await (await chooser).setFiles([{ name: 'later', mimeType: 'image/png', buffer: Buffer.from('image') }])
  await expect.poll(readBlocks).toEqual(['[later]', 'words'])
  await page.locator('.bn-editor').press('Control+z')
  expect(await readBlocks()).toEqual(['[earlier]', 'words'])
})

test('loads each image once, when it is scrolled into view, and releases it with the page', async () => {
  const readLoadedIds = () => page.evaluate('fakeBridge.callsOf("attachments:readImage").map(([id]) => id.slice(-1))')
  const image = (last: string) => ({ type: 'image', props: { url: IMAGE_URL.replace(/b$/, last) } })
  const manyParagraphs = Array.from({ length: 60 }, () => paragraph('words'))
  await page.evaluate(
    (day) => Reflect.get(window, 'journalEditor').show(day),
    [image('1'), image('1'), ...manyParagraphs, image('2')],
  )
  const first = page.locator('img').first()
  await expect.poll(() => first.getAttribute('src')).toMatch(/^blob:/)
  expect(await readLoadedIds()).toEqual(['1'])

  await page.locator('.bn-visual-media').last().scrollIntoViewIfNeeded()
  await expect.poll(readLoadedIds).toEqual(['1', '2'])

  const source = await first.getAttribute('src')
  await page.evaluate('journalEditor.hide()')
  expect(
    await page.evaluate(
      (source) =>
        fetch(source ?? '').then(
          () => 'kept',
          () => 'gone',
        ),
      source,
    ),
  ).toBe('gone')
})

test('shows an image as soon as sync has downloaded its file', async () => {
  await page.clock.install()
  await page.evaluate(`fakeBridge.answer({ 'attachments:readImage': () => ({ status: 'missing' }) })`)
  await page.evaluate(
    (day) => Reflect.get(window, 'journalEditor').show(day),
    [{ type: 'image', props: { url: IMAGE_URL } }],
  )
  const shown = page.locator('img')
  await page.clock.runFor(15_000)
  await page.getByText('Image unavailable').waitFor()
  expect(await shown.count()).toBe(0)
  await page.evaluate(`{
    const answer = { status: 'available', bytes: new Uint8Array(1), mimeType: 'image/png' }
    fakeBridge.answer({ 'attachments:readImage': () => answer })
    for (const status of ['syncing', 'idle']) fakeBridge.notify('sync:status-changed', { status })
  }`)
  await expect.poll(() => shown.getAttribute('src')).toMatch(/^blob:/)
})

test.each([
  ['/', true],
  ['one /', true],
  ['and/', false],
])('opens the slash menu after "%s": %s', async (text, isOpen) => {
  await openAndType([paragraph()], text)
  await page.waitForTimeout(100)
  const items = await page.getByRole('option').allTextContents()
  expect(items.length > 0).toBe(isOpen)
  expect(items.join()).not.toMatch(/toggle heading|heading 4|code|audio|video|file/i)
})

test.each(['9:15', 'so :-)', 'fun :D good', 'mood :happy cat', 'yes / no', '2 / 3', 'a / ', '5 /6'])(
  'keeps a line that ends in "%s" as it was typed',
  async (line) => {
    await openAndType([paragraph()])
    for (const key of line) {
      await page.keyboard.press(key)
      await page.waitForTimeout(60) // a menu needs time to load its suggestions
    }
    await page.keyboard.press('Enter')
    await page.keyboard.type('next')
    expect(await readBlocks()).toEqual([line, 'next'])
  },
)

test('inserts an emoji by its name', async () => {
  await openAndType([paragraph()], 'so :smile')
  await page.getByRole('option').first().waitFor()
  await page.keyboard.press('Enter')
  expect((await readBlocks())[0]).toMatch(/^so \p{Emoji} $/u)
})

test.each(['/divider\n', '/image\n', '---'])(
  'lets the user continue after "%s", and undo everything',
  async (typed) => {
    await openAndType([paragraph('before'), paragraph()])
    for (const key of typed) {
      if (key === '\n') await page.getByRole('option').first().waitFor()
      await page.keyboard.press(key === '\n' ? 'Enter' : key)
    }
    await page.keyboard.type('after')
    expect((await readBlocks()).at(-1)).toBe('after')
    for (let step = 0; step < 8; step++) await page.keyboard.press('Control+z')
    expect(await readBlocks()).toEqual(['before', ''])
  },
)

test('starts a paragraph after an image when the user types on it, or clicks below the last one', async () => {
  await openAndType([paragraph('words'), imageBlock, imageBlock])
  await page.locator('.bn-editor img').first().click()
  await page.keyboard.type('between')
  const { height = 0 } = (await page.locator('.bn-editor').boundingBox()) ?? {}
  await page.locator('.bn-editor').click({ position: { x: 300, y: height - 20 } })
  await page.keyboard.type('behind')
  expect(await readBlocks()).toEqual(['words', '[photo]', 'between', '[photo]', 'behind'])
})

test('does not scroll when an image higher than the window is clicked, and shows its buttons', async () => {
  await page.addStyleTag({ content: '.bn-editor img { height: 250vh }' })
  await openAndType([imageBlock, paragraph('words')])
  const expectInView = (name: string) =>
    expect
      .poll(() => page.getByRole('button', { name }).evaluate((button) => button.getBoundingClientRect().top))
      .toSatisfy((top) => top > 0 && top < 600)
  for (const scrollTop of [0, 400]) {
    await page.evaluate((top) => scrollTo(0, top), scrollTop)
    await page.mouse.click(640, 300)
    await expectInView('Delete image')
    await page.getByRole('button', { name: 'Replace image' }).click()
    await expectInView('Upload image')
    expect(await page.evaluate('scrollY')).toBe(scrollTop)
    await page.keyboard.press('Escape')
  }
})

test('highlights an image at the top only after a click', async () => {
  await page.evaluate((day) => Reflect.get(window, 'journalEditor').show(day), [imageBlock, paragraph('words')])
  const countHighlights = () =>
    page
      .locator('.bn-editor *')
      .evaluateAll((all) => all.filter((element) => getComputedStyle(element, '::after').content === '""').length)
  await page.locator('.bn-editor img').waitFor()
  expect(await countHighlights()).toBe(0)
  await page.locator('.bn-editor img').click()
  await expect.poll(countHighlights).toBe(1)
})

async function copyAll(): Promise<Record<string, string>> {
  await page.keyboard.press('Control+a')
  await page.waitForTimeout(50) // the browser reports its own version of the selection with a delay
  return copyOrCut('copy')
}

const copyOrCut = (action: 'copy' | 'cut') =>
  page.evaluate((action) => {
    const clipboardData = new DataTransfer()
    document.activeElement?.dispatchEvent(
      new ClipboardEvent(action, { clipboardData, bubbles: true, cancelable: true }),
    )
    return Object.fromEntries(clipboardData.types.map((type) => [type, clipboardData.getData(type)]))
  }, action)

test('copies empty lines and line breaks without additional characters', async () => {
  await openAndType([paragraph('Dear Ben,\nsee you'), paragraph(), paragraph('Ana \\'), paragraph('PS')])
  const { 'text/html': copied, 'text/plain': text } = await copyAll()
  expect(copied).toBe('<p>Dear Ben,<br>see you</p><p><br></p><p>Ana \\</p><p>PS</p>')
  expect(text?.split(/\n+/)).toEqual(['Dear Ben,', 'see you', 'Ana \\', 'PS'])
})

test('copies text within a paragraph with its whitespace and line breaks', async () => {
  const words = (text: string, styles = {}) => ({ type: 'text', text, styles })
  const link = { type: 'link', href: 'https://a.b/c', content: [words('map')] }
  await openAndType([
    { type: 'paragraph', content: [words(' He came\u00a0', { bold: true }), link, words(' at 8,\nlate\t')] },
  ])
  await page.locator('.bn-inline-content').evaluate((line) => getSelection()?.selectAllChildren(line))
  await page.evaluate('new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))')
  expect((await copyOrCut('copy'))['text/plain']).toBe(' He came\u00a0[map](https://a.b/c) at 8,\nlate\t')
})

test.each([
  ['one that is not indented', (day: object[]) => day],
  ['a less indented one', (day: object[]) => [{ ...paragraph(), children: day }]],
])('pastes all text that was cut from an indented line to %s', async (_case, place) => {
  await openAndType(place([{ ...paragraph('Up'), children: [paragraph('at six')] }, paragraph('Ana drove')]))
  const lines = page.locator('.bn-inline-content', { hasText: /./ })
  await lines
    .nth(1)
    .evaluate(
      (line, last) => getSelection()?.setBaseAndExtent(line, 0, last as Node, 1),
      await lines.nth(2).elementHandle(),
    )
  await page.evaluate('new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))')
  const text = await copyOrCut('cut')
  expect((await readBlocks()).join('')).toBe('Up')
  await openAndType([paragraph('He')])
  await paste({ text })
  expect(await readBlocks()).toEqual(['Heat six', 'Ana drove'])
})

test('includes images at both ends in "select all"', async () => {
  await openAndType([imageBlock, paragraph('words'), imageBlock])
  const copy = await copyAll()
  await page.keyboard.press('Delete')
  expect(await readBlocks()).toEqual([''])
  expect(`${copy['text/html']}${copy['text/plain']}`).not.toContain('orvale-attachment:')
  await page.keyboard.type('before')
  await paste({ text: copy })
  expect(await readBlocks()).toEqual(['before', '[photo]', 'words', '[photo]', ''])
})

/** Returns the lines that the user sees, with the numbers of lists. */
async function readLines(): Promise<string[]> {
  const blocks = page.locator('.bn-editor [data-content-type]')
  const numbers = await blocks.evaluateAll((all) => all.map((block) => block.getAttribute('data-index')))
  const texts = await blocks.allInnerTexts()
  const lines = texts.flatMap((text, index) => (numbers[index] ? `${numbers[index]}. ${text}` : text).split(/\n+(?=.)/))
  return lines.map((line) => line.trimEnd())
}

test('keeps awkward lines as they are typed', async () => {
  await openAndType([paragraph()])
  for (const part of LINES_WITH_SPECIAL_CHARACTERS.join('\n').split(/(\p{L}+)/u)) {
    if (/\p{L}/u.test(part)) await page.keyboard.insertText(part)
    else await page.keyboard.type(part)
  }
  expect(await readLines()).toEqual(LINES_WITH_SPECIAL_CHARACTERS)
})

test('keeps awkward lines as they are pasted', async () => {
  await openAndType([paragraph()])
  const copied = LINES_WITH_SPECIAL_CHARACTERS.map(
    (line) => `<p>${line.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</p>`,
  )
  await paste({ text: { 'text/html': copied.join('\n'), 'text/plain': LINES_WITH_SPECIAL_CHARACTERS.join('\n') } })
  expect(await readLines()).toEqual(LINES_WITH_SPECIAL_CHARACTERS)

  await openAndType([paragraph()])
  for (const line of LINES_WITH_SPECIAL_CHARACTERS) {
    await paste({ text: { 'text/plain': line } })
    await page.keyboard.press('Enter')
  }
  expect(await readLines()).toEqual([...LINES_WITH_SPECIAL_CHARACTERS, ''])
})

test.each([
  [['1. 1. 2027 a', '2. 1. 2027 b', '2. 2. 2027 c'], 'paragraph'],
  [['3. Mai Regen', '12. Mai Sonne', 'Bett'], 'paragraph'],
  [['1. - 3. Mai Rom', '4. Mai'], 'paragraph'],
  [['1986.', '« Oui »', '" "'], 'paragraph'],
  [['1. milk', '2. bread', '3. 4 eggs'], 'numberedListItem'],
])('turns the typed lines %j into blocks of type %s', async (lines, type) => {
  await openAndType([paragraph()], lines.join('\n'))
  expect(await readLines()).toEqual(lines)
  expect(await page.locator(`[data-content-type=${type}]`).count()).toBe(lines.length)
})

test('keeps a number below a list as it was typed or pasted', async () => {
  await openAndType([paragraph()], '1. Mai Regen\n\n1. Juni Sonne')
  expect(await readLines()).toEqual(['1. Mai Regen', '1. Juni Sonne'])
  await openAndType([{ type: 'numberedListItem', content: 'milk' }, paragraph()])
  await paste({ text: { 'text/plain': '1. run\n2. eat' } })
  expect(await readLines()).toEqual(['1. milk', '1. run', '2. eat'])
})

test('returns a line to its list with one undo', async () => {
  await openAndType([paragraph()], '1. Mai Regen\n12. ')
  expect(await readLines()).toEqual(['1. Mai Regen', '12.'])
  await page.keyboard.press('Control+z')
  await page.keyboard.type('eggs')
  expect(await readLines()).toEqual(['1. Mai Regen', '2. 12. eggs'])
})

test.each([
  ['On ', '3. May', ['On 3. May']],
  ['', 'Dear <Ana>,\n**thank you**', ['Dear <Ana>,', '**thank you**']],
  ['', '# Trip\r\n\r\n- map\r\n- tent', ['Trip', 'map', 'tent']],
  ['', '```so it goes', ['```so it goes']],
  ['', 'map\n\n```tent', ['map', '```tent']],
  ['', '```js\n5 * 3\n```', ['5 * 3']],
  ['', '# Mill\n\n![in the fog](https://example.org/mill.png)', ['Mill', 'in the fog']],
  ['', '3. May: rain\n12. May: sun', ['3. May: rain', '12. May: sun']],
  ['', '1. **Up**\n\nat *six*\n\n2. [Out](https://a.b/c_d)', ['1. Up', 'at six', '2. Out']],
  ['', '+ near\n- loud', ['+ near', '- loud']],
  ['', '**注意：**明天', ['注意：明天']],
])('after "%s", pastes the text "%s" without losing a word', async (before, text, day) => {
  await openAndType([paragraph()], before)
  await paste({ text: { 'text/plain': text } })
  expect(await readLines()).toEqual(day)
})

test.each([
  [
    '<blockquote><div>Hallo Ben,</div><div>kommst du?</div>Bring<ol>\n<li>Brot</li>\n<li><p>Wein</p></li></ol><p>Ana</p></blockquote>',
    ['Hallo Ben,', 'kommst du?', 'Bring', '1. Brot', '2. Wein', 'Ana'],
  ],
  ['<table><tr><td><ul><li>map</li><li>tent</li></ul></td></tr></table>', ['map', 'tent']],
  ['<p style="white-space: pre-wrap">3. Mai\n12. Mai</p>', ['3. Mai', '12. Mai']],
  ['<b style="display: block;">Ana</b><b style="display:block">Ja</b>Nein', ['Ana', 'Ja', 'Nein']],
  ['Hi Ben,<div>see you</div>at <b>8</b><p>Ana</p><!-- end -->', ['Hi Ben,', 'see you', 'at 8', 'Ana']],
  ['<dl><dt>Mon</dt><dd>run</dd><dt>Tue</dt><dd>rest</dd></dl>', ['Mon', 'run', 'Tue', 'rest']],
  ['<blockquote><ul><li>map<div>tent</div></li></ul></blockquote>', ['map', 'tent']],
  ['<table><tr><td><p>map</p><style>p {}</style>tent</td></tr></table>', ['map', 'tent']],
  ['<ul><li>map<details><summary>tent</summary>rope</details></li></ul>', ['map', 'tent', 'rope']],
  ['<ol><li value="16">For</li><li>God</li></ol>', ['16. For', '17. God']],
  ['<ol start="16"><li><p>For</p></li><li value="18"><b>He</b> that</li></ol>', ['16. For', '18. He that']],
  ['<ol reversed><li>Rome</li><li>Oslo</li></ol>', ['2. Rome', '1. Oslo']],
  ['<p>10<sup>6</sup> m, H<sub>2</sub>O</p>', ['10⁶ m, H₂O']],
])('keeps the lines and numbers of the copied page %s', async (copied, lines) => {
  await openAndType([paragraph()])
  await paste({ text: { 'text/html': copied, 'text/plain': 'not this' } })
  expect(await readLines()).toEqual(lines)
})

test.each<Record<string, string>>([
  { 'text/plain': ' early ' },
  { 'text/plain': '\tearly\t' },
  { 'text/plain': ' early ', 'text/html': '<span>early</span>' },
])('keeps the whitespace around pasted text: %j', async (text) => {
  await openAndType([paragraph()], 'He')
  await paste({ text })
  await page.keyboard.type('came')
  expect(await readBlocks()).toEqual(['He early came'])
})

test.each([
  ['words', () => page.getByText('mill').dblclick()],
  ['a whole day', () => page.keyboard.press('Control+a')],
])('turns %s into a link if a URL is pasted over it, and puts the cursor after it', async (_case, select) => {
  await openAndType([paragraph('mill')])
  await select()
  await paste({ text: { 'text/plain': 'https://example.org' } })
  await page.keyboard.type(' and back')
  expect(await readBlocks()).toEqual(['mill and back'])
  expect(await page.locator('.bn-editor a').allTextContents()).toEqual(['mill'])
})

test('undoes and redoes a slow paste in one step', async () => {
  await openAndType([paragraph()], 'He came')
  await page.evaluate('{ let now = Date.now(); Date.now = () => (now += 600) }') // the clock advances with each call
  await paste({ text: { 'text/html': '<i>early</i>', 'text/plain': ' early ' } })
  await page.keyboard.press('Control+z')
  expect(await readBlocks()).toEqual(['He came'])
  await page.keyboard.press('Control+Shift+z')
  expect(await readBlocks()).toEqual(['He came early '])
})

test.each<Record<string, string>>([
  { 'text/plain': '3. May\n\nrain' },
  { 'text/html': '<p>3. May</p><p><b>rain</b></p>' },
])('keeps text that is pasted into a table in one cell: %o', async (text) => {
  await openAndType([{ type: 'table', content: { type: 'tableContent', rows: [{ cells: ['On '] }] } }, paragraph()])
  const cell = page.getByRole('cell')
  await typeAfter(cell.locator('p'), '')
  await paste({ text })
  expect(await cell.innerText()).toBe('On 3. May\nrain')
})

test.each(['2 * 3 * 4', 'a _ b _ c', '2 ** 3 ** 4', 'a ~~ b ~~ c'])(
  'creates no text style from "%s", typed or pasted',
  async (sum) => {
    await openAndType([paragraph()], `${sum} `)
    await paste({ text: { 'text/plain': sum } })
    await page.keyboard.type(' is *so*')
    expect(await readBlocks()).toEqual([`${sum} ${sum} is so`])
  },
)

test('turns backticks around words into code, but keeps them as apostrophes', async () => {
  await openAndType([paragraph()], 'Wie geht`s? Mir geht`s gut (`so`), l`ami')
  expect(await readBlocks()).toEqual(['Wie geht`s? Mir geht`s gut (so), l`ami'])
  expect(await page.locator('.bn-editor code').allTextContents()).toEqual(['so'])
})

test('pastes a word as long as a data URL without delay', async () => {
  await openAndType([paragraph()])
  const before = Date.now()
  await paste({ text: { 'text/plain': `data:image/png;base64,${'Ab3/'.repeat(25_000)}` } })
  expect(Date.now() - before).toBeLessThan(3000)
  expect((await readBlocks())[0]).toHaveLength(100_022)
})

test('focuses the text after a block is deleted from its menu, and after the link form is cancelled', async () => {
  await openAndType([paragraph('one'), paragraph('two'), paragraph('three')])
  await page.getByText('two').hover()
  await page.getByRole('button', { name: 'Open block menu' }).click()
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await expect.poll(readBlocks).toEqual(['one', 'three'])
  await page.locator('.bn-editor:focus').waitFor()
  await page.keyboard.press('Control+z')
  expect(await readBlocks()).toEqual(['one', 'two', 'three'])

  await page.getByText('one').dblclick()
  await page.getByRole('button', { name: 'Create link' }).click()
  await page.keyboard.press('Escape')
  await page.locator('.bn-editor:focus').waitFor()
})

test('keeps every letter that is typed after Escape', async () => {
  await openAndType([paragraph('Up at six'), paragraph('Rain')])
  await typeAfter(page.getByText('Up at six'), '.')
  await page.keyboard.press('Escape')
  await page.locator('.bn-editor:not(:focus)').waitFor()
  await page.keyboard.type(' Ana drove.')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Enter')
  await page.keyboard.type('I slept.')
  expect(await readBlocks()).toEqual(['Up at six. Ana drove.', 'I slept.', 'Rain'])
})

test('keeps the cursor in place when the focus returns from a search', async () => {
  for (const type of ['checkListItem', 'divider', 'image']) {
    await openAndType([{ type }, paragraph('one'), paragraph('two')])
    const before = await readBlocks()
    await page.evaluate(async () => {
      const search = document.body.appendChild(document.createElement('input'))
      search.focus()
      await new Promise(requestAnimationFrame)
      document.querySelector<HTMLElement>('.bn-editor')?.focus()
      search.remove()
    })
    await page.keyboard.type(' three')
    expect(await readBlocks()).toEqual(before.with(2, 'two three'))
  }
})

test.each([
  ['indented', 'bulletListItem', ['shopping', 'milk and eggs', '[photo]']],
  ['in a closed list', 'toggleListItem', ['shopping and eggs', 'milk', '[photo]']],
])('focusEnd puts the cursor after the last visible text: %s', async (_case, type, written) => {
  const day = [{ type, content: 'shopping', children: [paragraph('milk')] }, imageBlock]
  await page.evaluate((day) => Reflect.get(window, 'journalEditor').show(day), day)
  await page.getByText('shopping').waitFor()
  await page.evaluate(() => Reflect.get(window, 'journalEditor').handle.focusEnd())
  await page.keyboard.type(' and eggs')
  expect(await readBlocks()).toEqual(written)
})

test('closes an open menu with Escape before the dialog around the editor', async () => {
  await page.evaluate(() => Reflect.get(window, 'journalEditor').show([{ type: 'paragraph' }], { inDialog: true }))
  await page.locator('.bn-inline-content').click()
  for (const typed of ['/', ' :smi']) {
    await page.keyboard.type(typed)
    await page.getByRole('option').first().waitFor()
    await page.keyboard.press('Escape')
    await page.getByRole('option').first().waitFor({ state: 'detached' })
  }
  await page.keyboard.type('!')
  expect(await readBlocks()).toEqual(['/ :smi!'])
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
})

test('replaces everything after "select all" with each editing key, and can undo it', async () => {
  await openAndType([imageBlock, paragraph('one'), paragraph('two')])
  for (const key of ['Enter', 'Shift+Enter', 'Control+Backspace', 'Control+Delete']) {
    await page.keyboard.press('Control+a')
    await page.keyboard.press(key)
    expect(await readBlocks()).toEqual([''])
    await page.keyboard.press('Control+z')
    expect(await readBlocks()).toEqual(['[photo]', 'one', 'two'])
  }
})

test('focuses the text after Escape in the colour picker', async () => {
  await openAndType([paragraph('words')])
  await page.getByText('words').dblclick()
  await page.getByRole('button', { name: 'Colors' }).press('Enter')
  await page.getByRole('button', { name: 'Text: Green' }).press('Escape')
  await page.locator('.bn-editor:focus').waitFor()
  await page.keyboard.type('new')
  expect(await readBlocks()).toEqual(['new'])
})

test('changes the colour of all selected blocks from the menu of one of them', async () => {
  await openAndType([paragraph('one'), paragraph('two'), paragraph('three')])
  await page.getByText('one').click()
  await page.getByText('two').click({ modifiers: ['Shift'] })
  await page.getByText('two').hover()
  await page.getByRole('button', { name: 'Open block menu' }).click()
  await page.getByRole('menuitem', { name: 'Colors' }).click()
  await page.getByRole('button', { name: 'Background: Green' }).click()
  const day = await page.evaluate<EntryBlock[]>(() => Reflect.get(window, 'journalEditor').handle.getContent())
  expect(day.slice(0, 3).map(({ props }) => props?.backgroundColor)).toEqual(['green', 'green', 'default'])
})

test('shows list markers on the side where the text begins, also for an empty item', async () => {
  const item = (content: string) => ({ type: 'bulletListItem', content })
  await openAndType([item('לחם'), item(''), item('Bread'), item('')])
  const directions = await page
    .locator('[data-content-type=bulletListItem]')
    .evaluateAll((items) => items.map((item) => getComputedStyle(item).direction))
  expect(directions).toEqual(['rtl', 'rtl', 'ltr', 'ltr'])
})

test('returns cut table cells to their place when they are pasted again', async () => {
  const rows = ['a b c', 'd e f', 'g h i'].map((cells) => ({ cells: cells.split(' ') }))
  await openAndType([{ type: 'table', content: { type: 'tableContent', rows } }, paragraph()])
  const cell = (words: string) => page.locator('.bn-editor td', { hasText: words })
  await cell('a').hover()
  await page.mouse.down()
  await cell('e').hover()
  await page.mouse.up()
  await paste({ text: await copyOrCut('cut') })
  expect(await page.locator('.bn-editor td').allTextContents()).toEqual([...'abcdefghi'])
})

test('pastes text that is dropped from another program', async () => {
  await openAndType([paragraph('Far')])
  await page.locator('.bn-inline-content').evaluate((words) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.setData('text/html', '<p>: 10<sup>6</sup> m</p>')
    const { left, top } = words.getBoundingClientRect()
    const place = { clientX: left + 200, clientY: top + 10 }
    document.querySelector<HTMLElement>('.bn-editor')?.blur()
    words.dispatchEvent(new DragEvent('drop', { dataTransfer, ...place, bubbles: true, cancelable: true }))
  })
  await page.keyboard.type('!')
  expect(await readBlocks()).toEqual(['Far: 10⁶ m!'])
})

test('inserts a pasted table after the paragraph with the cursor', async () => {
  await openAndType([paragraph('Plan:')])
  await paste({ text: { 'text/html': '<table><tr><td>a</td></tr></table>' } })
  const day = await page.evaluate<EntryBlock[]>(() => Reflect.get(window, 'journalEditor').handle.getContent())
  expect(day.slice(0, 2).map(({ type, children }) => [type, children?.length])).toEqual([
    ['paragraph', 0],
    ['table', 0],
  ])
})

test('creates a link from selected text, and edits it under the mouse', async () => {
  const readLinks = async () =>
    (await page.locator('.bn-editor a').evaluateAll((all) => all.map((a) => a.getAttribute('href')))).join()
  const address = page.getByRole('textbox', { name: 'Edit URL' })
  await openAndType([paragraph('words')])
  await page.getByText('words').dblclick()
  await page.getByRole('button', { name: 'Create link' }).click()
  await address.fill(' example.org/map ')
  await address.press('Enter')
  await expect.poll(readLinks).toBe('https://example.org/map')
  await page.locator('.bn-editor:focus').waitFor()
  await page.keyboard.type(' more')
  expect(await readBlocks()).toEqual(['words more'])

  await page.mouse.move(0, 0)
  await page.locator('.bn-editor a').hover()
  await address.fill('javascript:alert(1)')
  expect(await page.getByRole('button', { name: 'Confirm link' }).isDisabled()).toBe(true)
  await address.press('Enter')
  expect(await readLinks()).toBe('https://example.org/map')
  await page.getByRole('button', { name: 'Remove link' }).click()
  await expect.poll(readLinks).toBe('')
})

test.each<[string, object]>([
  ['a block', { type: 'timeline', content: 'words', children: [paragraph('nested')] }],
  ['a style', { type: 'paragraph', content: [{ type: 'text', text: 'words', styles: { glow: true } }] }],
])('shows a day with %s of a newer version, but never changes it', async (_case, block) => {
  await openAndType([block, paragraph('after')], '!')
  expect((await readBlocks()).filter((words) => words !== 'nested')).toEqual(['words', 'after'])
  expect(await readProblems()).toEqual([expect.stringContaining('newer')])
  expect(await page.evaluate('journalEditor.changes')).toBe(0)
})

test('removeImages keeps blocks that are nested in an image', async () => {
  await openAndType([{ type: 'image', props: { url: IMAGE_URL }, children: [paragraph('nested')] }, paragraph('words')])
  await page.evaluate(() => {
    const { handle } = Reflect.get(window, 'journalEditor')
    handle.removeImages([handle.getContent()[0].id])
  })
  expect(await readBlocks()).toEqual(['nested', 'words'])
})

test('replaces a misspelled word from a menu that stays inside the window', async () => {
  const { width, height } = page.viewportSize() ?? { width: 0, height: 0 }
  await page.evaluate(
    ([x, y]) => {
      const menu = { x, y, dictionarySuggestions: ['which', 'witch'], misspelledWord: 'whihc' }
      Reflect.get(window, 'fakeBridge').notify('spellcheck:context-menu', menu)
    },
    [width, height],
  )
  const menu = page.getByRole('menu')
  const readBottomRight = async () => {
    const box = await menu.boundingBox()
    return box && [box.x + box.width, box.y + box.height]
  }
  await expect.poll(readBottomRight).toEqual([width - 8, height - 8]) // it is positioned shortly after it is rendered
  expect(await menu.getByRole('menuitem').allTextContents()).toEqual(['which', 'witch', 'Add to dictionary'])
  await menu.getByRole('menuitem', { name: 'which' }).click()
  await menu.waitFor({ state: 'detached' })
  expect(await page.evaluate('fakeBridge.callsOf("spellcheck:replace")')).toEqual([['which']])
})

test('selects a spelling correction by keyboard, and closes the menu when the user types', async () => {
  await openAndType([paragraph('whihc')])
  await typeAfter(page.getByText('whihc'), '!')
  const menu = page.getByRole('menu')
  const openSuggestions = async () => {
    await page.evaluate(() => {
      const words = { x: 9, y: 9, dictionarySuggestions: ['which', 'witch'], misspelledWord: 'whihc' }
      Reflect.get(window, 'fakeBridge').notify('spellcheck:context-menu', words)
    })
    await menu.waitFor()
  }
  await openSuggestions()
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  await menu.waitFor({ state: 'detached' })
  expect(await page.evaluate('fakeBridge.callsOf("spellcheck:replace").at(-1)')).toEqual(['witch'])
  await openSuggestions()
  await page.keyboard.press('?')
  await menu.waitFor({ state: 'detached' })
  expect(await readBlocks()).toEqual(['whihc!?'])
})
