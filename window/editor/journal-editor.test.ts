import type { Locator, Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import { AWKWARD_LINES } from '#dev/awkward-lines.ts'
import { useBuiltPage } from '#dev/test-page.ts'
import { type EntryBlock, textOf, walkBlocks } from '#shared/entry-document.ts'

// In a real browser: cursor, selection, clipboard and what comes into view are the browser's own business. React runs as
// in development, where every view is put up twice.
const openPage = await useBuiltPage('testing/editor.html')
let page: Page

beforeEach(async () => {
  page = await openPage()
  return () => page.close()
})

const IMAGE = 'orvale-attachment:3f1f0a52-6a0c-4c4e-9a3f-0123456789ab'
const paragraph = (content = '') => ({ type: 'paragraph', content })
const photo = { type: 'image', props: { url: IMAGE, name: 'photo' } }

/** Shows the day and puts the cursor at its end. */
async function write(day: object[], text = '') {
  await page.evaluate((day) => Reflect.get(window, 'journalEditor').show(day), day)
  await writeBehind(page.locator('.bn-inline-content').last(), text)
}

async function writeBehind(words: Locator, text: string) {
  await words.click({ position: { x: 1, y: 4 } }) // the rest of the line may lie under a panel
  // The keys for it are the desktop's, which a browser without a window lacks.
  await words.evaluate((element) => {
    getSelection()?.selectAllChildren(element)
    getSelection()?.collapseToEnd()
  })
  await page.keyboard.type(text)
}

/** One word for each block: the text, or an image's name, in brackets once it has its file. */
async function read(): Promise<string[]> {
  const day = await page.evaluate<EntryBlock[]>(() => Reflect.get(window, 'journalEditor').handle.getContent())
  return [...walkBlocks(day)].map(({ type, props, content }) => {
    if (type === 'image') return props?.url ? `[${props.name}]` : `${props?.name}?`
    if (type === 'divider') return '---'
    return Array.isArray(content) ? textOf(content) : `${type}`
  })
}

const setUpload = (upload: (file: File) => Promise<void>) =>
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

const png = (name: string) => ({ name, type: 'image/png' })
const problem = () => page.getByRole('alert').allTextContents()

describe('what others wrote', () => {
  const named = (id: string, content: string, rest = {}) => ({ id, type: 'paragraph', content, ...rest })
  const take = (text: object[]) =>
    page.evaluate((text) => Reflect.get(window, 'journalEditor').handle.takeText(text), text)

  test('appears around the cursor, which stays in its word, and can not be undone', async () => {
    await write([named('a', 'Up.'), named('b', 'Rain'), named('c', 'Gone.')], ' and')
    await write([named('a', 'Up.'), named('gone', 'Gone.'), named('b', 'Rain')], ' an')
    await take([
      named('new', 'Sun.'),
      named('a', 'Up early.'),
      named('b', 'Heavy Rain an', { children: [named('child', 'Wind.')] }),
      { id: 'line', type: 'divider' },
      named('last', 'Bed.'),
    ])
    await page.keyboard.type('d hail')
    const whole = ['Sun.', 'Up early.', 'Heavy Rain and hail', 'Wind.', '---', 'Bed.']
    expect((await read()).slice(0, 6)).toEqual(whole)
    for (let times = 0; times < 5; times++) await page.keyboard.press('Control+z')
    expect((await read()).slice(0, 6)).toEqual(whole.with(2, 'Heavy Rain'))
  })

  test('leaves a table whole, and the cursor in its cell', async () => {
    const table = (...rows: string[][]) => ({
      id: 't',
      type: 'table',
      content: { type: 'tableContent', rows: rows.map((cells) => ({ cells })) },
    })
    const cells = () =>
      page
        .locator('.bn-editor tr')
        .evaluateAll((rows) => rows.map((row) => [...row.children].map((cell) => cell.textContent)))
    await write([table(['Mon', '-'], ['Tue', 'swim'], ['Wed', '-']), named('a', 'Bed.')])
    await writeBehind(page.getByText('swim'), '')
    const newer = [
      'Mon run, Tue swim, Wed tea',
      'Sun -, Mon run, Tue swim!, Wed tea',
      'Sun - 7, Mon run 8, Tue swim!! 9, Wed - 10',
    ]
    for (const text of newer) {
      const rows = text.split(', ').map((row) => row.split(' '))
      await take([table(...rows), named('a', 'Bed.')])
      expect(await cells()).toEqual(rows)
      await page.keyboard.type('!')
      expect(await cells()).toEqual(rows.map((row) => row.map((cell) => cell.replace(/^swim.*/, '$&!'))))
    }
  })

  test.each<[string, object[], string[]]>([
    ['a day with a line to write on', [named('x', 'At sea.'), photo, named('y', '')], ['At sea.', '[photo]', '!']],
    ['a day that ends with a photo', [named('x', 'At sea.'), photo], ['At sea.!', '[photo]']],
    ['nothing but a photo', [photo], ['[photo]', '!']],
    ['a photo above a line that is a task now', [photo, named('a', '', { type: 'checkListItem' })], ['[photo]', '!']],
  ])('never puts the cursor on a photo: %s', async (_case, text, day) => {
    await write([named('a', '')])
    await take(text)
    expect(await page.locator('.ProseMirror-selectednode').count()).toBe(0)
    await page.keyboard.type('!')
    expect(await read()).toEqual(day)
  })

  test('is refused when a newer version made it, and can empty the day', async () => {
    await write([named('a', 'Up.')])
    expect(await take([{ id: 'b', type: 'hologram' }])).toBe(false)
    expect(await read()).toContain('Up.')
    expect(await take([])).toBe(true)
    expect(await read()).toEqual([''])
  })
})

describe('pasted images', () => {
  test('one that can not be taken keeps no others out, and who writes on can still read it', async () => {
    await page.clock.install()
    await write([paragraph('words')])
    await page.clock.pauseAt(Date.now() + 60_000)
    await setUpload(async (file) => {
      if (file.name === 'broken.png') throw new Error('broken')
    })
    await paste({ files: [png('one.png'), png('broken.png'), { name: 'a.heic', type: 'image/heic' }, png('four.png')] })
    const counted = ['2 of 4 images could not be pasted. Use a JPEG, PNG, or WebP image up to 25 MB.']
    await expect.poll(problem).toEqual(counted)
    expect(await read()).toEqual(['words', '[one.png]', '[four.png]'])

    await page.keyboard.type('!')
    expect(await problem()).toEqual(counted)
    await page.clock.runFor(6000)
    await page.keyboard.type('!')
    await expect.poll(problem).toEqual([])
  })

  const web = { 'text/html': '<p>hi</p><img src="https://example.org/map.png">', 'text/plain': 'hi' }
  const unsupported = 'This clipboard does not include a supported JPEG, PNG, or WebP image.'
  const own = { 'text/html': `<img src="${IMAGE}" alt="own">` }
  const pixel = 'data:image/x-png;base64,iVBORw0KGgo='
  test.each<[string, Clipboard, string[], string[]]>([
    ['of an unsupported kind', { files: [{ name: 'a.gif', type: 'image/gif' }] }, ['words'], [unsupported]],
    ['given by their address only', { text: web }, ['words'], [unsupported]],
    ['copied in an entry keep their address', { text: own }, ['words', '[own]', ''], []],
    [
      'beside other files',
      { files: [png('a'), { name: 'IMG_2', type: '' }, { name: 'a.pdf', type: 'application/pdf' }] },
      ['words', '[a]'],
      ['2 of 3 files could not be pasted. Use a JPEG, PNG, or WebP image up to 25 MB.'],
    ],
    [
      'inside a web page, each once',
      { text: { 'text/html': `<img src="${pixel}"><img src="${pixel}"><img src="${pixel}%">` } },
      ['words', expect.stringMatching(/^\[pasted-image-\d+-1\.png\]$/)],
      ['1 of 2 images could not be pasted. Use a JPEG, PNG, or WebP image up to 25 MB.'],
    ],
    ['beside the text they show', { files: [png('cells')], text: { 'text/html': '<b>cells</b>' } }, ['wordscells'], []],
    [
      'that are no images',
      { files: [{ name: 'a.pdf', type: 'application/pdf' }] },
      ['words'],
      ['Use a JPEG, PNG, or WebP image.'],
    ],
  ])('%s', async (_case, clipboard, day, problems) => {
    await write([paragraph('words')])
    await paste(clipboard)
    await expect.poll(read).toEqual(day)
    await expect.poll(problem).toEqual(problems)
  })

  test('are gone with one undo, also while they are being added', async () => {
    await write([paragraph('words'), paragraph()])
    await setUpload((file) => new Promise((resolve) => Object.assign(window, { [file.name]: resolve })))
    await paste({ files: [png('a')] })
    await expect.poll(read).toEqual(['words', 'a?', ''])
    await page.keyboard.press('Control+z')
    await page.evaluate('a()')
    expect(await read()).toEqual(['words', ''])

    await setUpload(async () => {})
    await paste({ files: [png('b')] })
    await expect.poll(read).toEqual(['words', '[b]', ''])
    await page.keyboard.press('Control+z')
    expect(await read()).toEqual(['words', ''])
  })
})

test('a photo that is taken out on its way is no failure, and those behind it come', async () => {
  await write([paragraph('words')])
  // As a journal does that finds no place for the image any more.
  await setUpload(
    (file) => new Promise((resolve, reject) => Object.assign(window, { [file.name]: { resolve, reject } })),
  )
  await paste({ files: [png('a'), png('b')] })
  await expect.poll(read).toEqual(['words', 'a?', 'b?'])
  await expect.poll(() => page.getByRole('button', { name: 'Adding image…' }).count()).toBe(2)
  await page.evaluate(() => {
    const { handle } = Reflect.get(window, 'journalEditor')
    handle.removeImages([handle.getContent()[1].id])
  })
  await page.evaluate('a.reject(new Error("gone"))')
  await page.waitForFunction('window.b')
  await page.evaluate('b.resolve()')
  await expect.poll(read).toEqual(['words', '[b]'])
  expect(await problem()).toEqual([])
})

test('a photo that is dropped below the text comes once', async () => {
  await write([paragraph('words')])
  await page.locator('.bn-editor').evaluate((editor) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File(['image'], 'a', { type: 'image/png' }))
    const { left, bottom } = editor.querySelector('.bn-inline-content')?.getBoundingClientRect() ?? new DOMRect()
    const place = { clientX: left, clientY: bottom + 100 }
    editor.dispatchEvent(new DragEvent('drop', { dataTransfer, ...place, bubbles: true, cancelable: true }))
  })
  await expect.poll(read).toEqual(['words', '[a]'])
})

test('words that are indented under a photo on its way stay when it is refused', async () => {
  await write([paragraph('words'), paragraph()])
  await setUpload((file) => new Promise((_resolve, reject) => Object.assign(window, { [file.name]: reject })))
  await paste({ files: [png('a'), png('b')] })
  await expect.poll(read).toEqual(['words', 'a?', 'b?', ''])
  await page.keyboard.press('Tab')
  await page.keyboard.type('mill')
  for (const name of ['a', 'b']) {
    await page.waitForFunction(`window.${name}`)
    await page.evaluate(`${name}(new Error('refused'))`)
  }
  await expect.poll(read).toEqual(['words', '', 'mill'])
})

test('an image that arrives after one has written on is still shown in its block', async () => {
  await write([{ type: 'image' }, paragraph('words')])
  await setUpload((file) => new Promise((resolve) => Object.assign(window, { [file.name]: resolve })))
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Add image' }).click()
  await page.getByRole('button', { name: 'Upload image' }).click()
  await (await chooser).setFiles([{ name: 'late', mimeType: 'image/png', buffer: Buffer.from('image') }])
  await writeBehind(page.getByText('words'), '!')
  await page.waitForFunction('window.late')
  await page.evaluate('late()')
  await expect.poll(read).toEqual(['[late]', 'words!'])
})

test('undoing the exchange of an image brings the earlier one back', async () => {
  await write([{ type: 'image', props: { url: IMAGE, name: 'earlier' } }, paragraph('words')])
  await page.locator('.bn-editor img').click()
  await page.getByRole('button', { name: 'Replace image' }).click()
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Upload image' }).click()
  await (await chooser).setFiles([{ name: 'later', mimeType: 'image/png', buffer: Buffer.from('image') }])
  await expect.poll(read).toEqual(['[later]', 'words'])
  await page.locator('.bn-editor').press('Control+z')
  expect(await read()).toEqual(['[earlier]', 'words'])
})

test('images are read when they come into view, each once, and let go with the page', async () => {
  const readIds = () => page.evaluate('fakeBridge.callsOf("attachments:readImage").map(([id]) => id.slice(-1))')
  const image = (last: string) => ({ type: 'image', props: { url: IMAGE.replace(/b$/, last) } })
  const far = Array.from({ length: 60 }, () => paragraph('words'))
  await page.evaluate(
    (day) => Reflect.get(window, 'journalEditor').show(day),
    [image('1'), image('1'), ...far, image('2')],
  )
  const first = page.locator('img').first()
  await expect.poll(() => first.getAttribute('src')).toMatch(/^blob:/)
  expect(await readIds()).toEqual(['1'])

  await page.locator('.bn-visual-media').last().scrollIntoViewIfNeeded()
  await expect.poll(readIds).toEqual(['1', '2'])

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

test('an image whose file sync brings later appears by itself', async () => {
  await page.clock.install()
  await page.evaluate(`fakeBridge.answer({ 'attachments:readImage': () => ({ status: 'missing' }) })`)
  await page.evaluate(
    (day) => Reflect.get(window, 'journalEditor').show(day),
    [{ type: 'image', props: { url: IMAGE } }],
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
])('a slash typed as in "%s" opens the menu: %s', async (text, isOpen) => {
  await write([paragraph()], text)
  await page.waitForTimeout(100)
  const items = await page.getByRole('option').allTextContents()
  expect(items.length > 0).toBe(isOpen)
  expect(items.join()).not.toMatch(/toggle heading|heading 4|code|audio|video|file/i)
})

test.each(['9:15', 'so :-)', 'fun :D good', 'mood :happy cat', 'yes / no', '2 / 3', 'a / ', '5 /6'])(
  'a line that ends in "%s" stays as it is',
  async (line) => {
    await write([paragraph()])
    for (const key of line) {
      await page.keyboard.press(key)
      await page.waitForTimeout(60) // for a menu to find what it would put there
    }
    await page.keyboard.press('Enter')
    await page.keyboard.type('next')
    expect(await read()).toEqual([line, 'next'])
  },
)

test('a face is chosen by its name', async () => {
  await write([paragraph()], 'so :smile')
  await page.getByRole('option').first().waitFor()
  await page.keyboard.press('Enter')
  expect((await read())[0]).toMatch(/^so \p{Emoji} $/u)
})

test.each(['/divider\n', '/image\n', '---'])('after "%s" one writes on, and can undo everything', async (typed) => {
  await write([paragraph('before'), paragraph()])
  for (const key of typed) {
    if (key === '\n') await page.getByRole('option').first().waitFor()
    await page.keyboard.press(key === '\n' ? 'Enter' : key)
  }
  await page.keyboard.type('after')
  expect((await read()).at(-1)).toBe('after')
  for (let step = 0; step < 8; step++) await page.keyboard.press('Control+z')
  expect(await read()).toEqual(['before', ''])
})

test('on a selected photo, and below one that ends the day, one writes on behind it', async () => {
  await write([paragraph('words'), photo, photo])
  await page.locator('.bn-editor img').first().click()
  await page.keyboard.type('between')
  const { height = 0 } = (await page.locator('.bn-editor').boundingBox()) ?? {}
  await page.locator('.bn-editor').click({ position: { x: 300, y: height - 20 } })
  await page.keyboard.type('behind')
  expect(await read()).toEqual(['words', '[photo]', 'between', '[photo]', 'behind'])
})

test('a photo higher than the window stays where it is clicked, with all that belongs to it in view', async () => {
  await page.addStyleTag({ content: '.bn-editor img { height: 250vh }' })
  await write([photo, paragraph('words')])
  const isInView = (name: string) =>
    expect
      .poll(() => page.getByRole('button', { name }).evaluate((button) => button.getBoundingClientRect().top))
      .toSatisfy((top) => top > 0 && top < 600)
  for (const scrolled of [0, 400]) {
    await page.evaluate((top) => scrollTo(0, top), scrolled)
    await page.mouse.click(640, 300)
    await isInView('Delete image')
    await page.getByRole('button', { name: 'Replace image' }).click()
    await isInView('Upload image')
    expect(await page.evaluate('scrollY')).toBe(scrolled)
    await page.keyboard.press('Escape')
  }
})

test('a day that begins with a photo opens without a veil over it', async () => {
  await page.evaluate((day) => Reflect.get(window, 'journalEditor').show(day), [photo, paragraph('words')])
  const veils = () =>
    page
      .locator('.bn-editor *')
      .evaluateAll((all) => all.filter((element) => getComputedStyle(element, '::after').content === '""').length)
  await page.locator('.bn-editor img').waitFor()
  expect(await veils()).toBe(0)
  await page.locator('.bn-editor img').click()
  await expect.poll(veils).toBe(1)
})

async function copyAll(): Promise<Record<string, string>> {
  await page.keyboard.press('Control+a')
  await page.waitForTimeout(50) // the browser reports its own idea of the selection
  return takeCopy('copy')
}

const takeCopy = (action: 'copy' | 'cut') =>
  page.evaluate((action) => {
    const clipboardData = new DataTransfer()
    document.activeElement?.dispatchEvent(
      new ClipboardEvent(action, { clipboardData, bubbles: true, cancelable: true }),
    )
    return Object.fromEntries(clipboardData.types.map((type) => [type, clipboardData.getData(type)]))
  }, action)

test('empty lines and line breaks are copied without signs that nobody wrote', async () => {
  await write([paragraph('Dear Ben,\nsee you'), paragraph(), paragraph('Ana \\'), paragraph('PS')])
  const { 'text/html': copied, 'text/plain': text } = await copyAll()
  expect(copied).toBe('<p>Dear Ben,<br>see you</p><p><br></p><p>Ana \\</p><p>PS</p>')
  expect(text?.split(/\n+/)).toEqual(['Dear Ben,', 'see you', 'Ana \\', 'PS'])
})

test('words within a paragraph are copied with the blanks around them, and with their lines', async () => {
  const words = (text: string, styles = {}) => ({ type: 'text', text, styles })
  const link = { type: 'link', href: 'https://a.b/c', content: [words('map')] }
  await write([
    { type: 'paragraph', content: [words(' He came\u00a0', { bold: true }), link, words(' at 8,\nlate\t')] },
  ])
  await page.locator('.bn-inline-content').evaluate((line) => getSelection()?.selectAllChildren(line))
  await page.evaluate('new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))')
  expect((await takeCopy('copy'))['text/plain']).toBe(' He came\u00a0[map](https://a.b/c) at 8,\nlate\t')
})

test.each([
  ['one further out', (day: object[]) => day],
  ['a less indented one', (day: object[]) => [{ ...paragraph(), children: day }]],
])('words cut from an indented line on to %s are all pasted again', async (_case, place) => {
  await write(place([{ ...paragraph('Up'), children: [paragraph('at six')] }, paragraph('Ana drove')]))
  const lines = page.locator('.bn-inline-content', { hasText: /./ })
  await lines
    .nth(1)
    .evaluate(
      (line, last) => getSelection()?.setBaseAndExtent(line, 0, last as Node, 1),
      await lines.nth(2).elementHandle(),
    )
  await page.evaluate('new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))')
  const text = await takeCopy('cut')
  expect((await read()).join('')).toBe('Up')
  await write([paragraph('He')])
  await paste({ text })
  expect(await read()).toEqual(['Heat six', 'Ana drove'])
})

test('selecting all takes the photos at both ends along', async () => {
  await write([photo, paragraph('words'), photo])
  const copy = await copyAll()
  await page.keyboard.press('Delete')
  expect(await read()).toEqual([''])
  expect(`${copy['text/html']}${copy['text/plain']}`).not.toContain('orvale-attachment:')
  await page.keyboard.type('before')
  await paste({ text: copy })
  expect(await read()).toEqual(['before', '[photo]', 'words', '[photo]', ''])
})

/** The lines of the day as one reads them, with the numbers of lists. */
async function readLines(): Promise<string[]> {
  const blocks = page.locator('.bn-editor [data-content-type]')
  const numbers = await blocks.evaluateAll((all) => all.map((block) => block.getAttribute('data-index')))
  const texts = await blocks.allInnerTexts()
  const lines = texts.flatMap((text, index) => (numbers[index] ? `${numbers[index]}. ${text}` : text).split(/\n+(?=.)/))
  return lines.map((line) => line.trimEnd())
}

test('awkward lines are typed as they are', async () => {
  await write([paragraph()])
  for (const part of AWKWARD_LINES.join('\n').split(/(\p{L}+)/u)) {
    if (/\p{L}/u.test(part)) await page.keyboard.insertText(part)
    else await page.keyboard.type(part)
  }
  expect(await readLines()).toEqual(AWKWARD_LINES)
})

test('awkward lines are pasted as they were', async () => {
  await write([paragraph()])
  const copied = AWKWARD_LINES.map((line) => `<p>${line.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</p>`)
  await paste({ text: { 'text/html': copied.join('\n'), 'text/plain': AWKWARD_LINES.join('\n') } })
  expect(await readLines()).toEqual(AWKWARD_LINES)

  await write([paragraph()])
  for (const line of AWKWARD_LINES) {
    await paste({ text: { 'text/plain': line } })
    await page.keyboard.press('Enter')
  }
  expect(await readLines()).toEqual([...AWKWARD_LINES, ''])
})

test.each([
  [['1. 1. 2027 a', '2. 1. 2027 b', '2. 2. 2027 c'], 'paragraph'],
  [['3. Mai Regen', '12. Mai Sonne', 'Bett'], 'paragraph'],
  [['1. - 3. Mai Rom', '4. Mai'], 'paragraph'],
  [['1986.', '« Oui »', '" "'], 'paragraph'],
  [['1. milk', '2. bread', '3. 4 eggs'], 'numberedListItem'],
])('the lines %j are typed as %s', async (lines, type) => {
  await write([paragraph()], lines.join('\n'))
  expect(await readLines()).toEqual(lines)
  expect(await page.locator(`[data-content-type=${type}]`).count()).toBe(lines.length)
})

test('a number right below a list stays as it was typed or pasted', async () => {
  await write([paragraph()], '1. Mai Regen\n\n1. Juni Sonne')
  expect(await readLines()).toEqual(['1. Mai Regen', '1. Juni Sonne'])
  await write([{ type: 'numberedListItem', content: 'milk' }, paragraph()])
  await paste({ text: { 'text/plain': '1. run\n2. eat' } })
  expect(await readLines()).toEqual(['1. milk', '1. run', '2. eat'])
})

test('a line that leaves its list goes back there with one undo', async () => {
  await write([paragraph()], '1. Mai Regen\n12. ')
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
])('behind "%s" the text "%s" is pasted without losing a word', async (before, text, day) => {
  await write([paragraph()], before)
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
])('the page %s keeps its lines and numbers', async (copied, lines) => {
  await write([paragraph()])
  await paste({ text: { 'text/html': copied, 'text/plain': 'not this' } })
  expect(await readLines()).toEqual(lines)
})

test.each<Record<string, string>>([
  { 'text/plain': ' early ' },
  { 'text/plain': '\tearly\t' },
  { 'text/plain': ' early ', 'text/html': '<span>early</span>' },
])('what is pasted between two words keeps them apart: %j', async (text) => {
  await write([paragraph()], 'He')
  await paste({ text })
  await page.keyboard.type('came')
  expect(await read()).toEqual(['He early came'])
})

test.each([
  ['words', () => page.getByText('mill').dblclick()],
  ['a whole day', () => page.keyboard.press('Control+a')],
])('an address that is pasted over %s makes a link, behind which one writes on', async (_case, select) => {
  await write([paragraph('mill')])
  await select()
  await paste({ text: { 'text/plain': 'https://example.org' } })
  await page.keyboard.type(' and back')
  expect(await read()).toEqual(['mill and back'])
  expect(await page.locator('.bn-editor a').allTextContents()).toEqual(['mill'])
})

test('a page that took long to paste is gone with one undo, and comes back whole', async () => {
  await write([paragraph()], 'He came')
  await page.evaluate('{ let now = Date.now(); Date.now = () => (now += 600) }') // each look at the clock is late
  await paste({ text: { 'text/html': '<i>early</i>', 'text/plain': ' early ' } })
  await page.keyboard.press('Control+z')
  expect(await read()).toEqual(['He came'])
  await page.keyboard.press('Control+Shift+z')
  expect(await read()).toEqual(['He came early '])
})

test.each<Record<string, string>>([
  { 'text/plain': '3. May\n\nrain' },
  { 'text/html': '<p>3. May</p><p><b>rain</b></p>' },
])('what is pasted into a table stays in its cell: %o', async (text) => {
  await write([{ type: 'table', content: { type: 'tableContent', rows: [{ cells: ['On '] }] } }, paragraph()])
  const cell = page.getByRole('cell')
  await writeBehind(cell.locator('p'), '')
  await paste({ text })
  expect(await cell.innerText()).toBe('On 3. May\nrain')
})

test.each(['2 * 3 * 4', 'a _ b _ c', '2 ** 3 ** 4', 'a ~~ b ~~ c'])(
  '"%s" is no style, typed or pasted',
  async (sum) => {
    await write([paragraph()], `${sum} `)
    await paste({ text: { 'text/plain': sum } })
    await page.keyboard.type(' is *so*')
    expect(await read()).toEqual([`${sum} ${sum} is so`])
  },
)

test('backticks make code around words, and take no letter away where they are apostrophes', async () => {
  await write([paragraph()], 'Wie geht`s? Mir geht`s gut (`so`), l`ami')
  expect(await read()).toEqual(['Wie geht`s? Mir geht`s gut (so), l`ami'])
  expect(await page.locator('.bn-editor code').allTextContents()).toEqual(['so'])
})

test('a word as long as a copied picture is pasted at once', async () => {
  await write([paragraph()])
  const before = Date.now()
  await paste({ text: { 'text/plain': `data:image/png;base64,${'Ab3/'.repeat(25_000)}` } })
  expect(Date.now() - before).toBeLessThan(3000)
  expect((await read())[0]).toHaveLength(100_022)
})

test('after a block was deleted by its menu, and after no link was made, the keys are those of the text', async () => {
  await write([paragraph('one'), paragraph('two'), paragraph('three')])
  await page.getByText('two').hover()
  await page.getByRole('button', { name: 'Open block menu' }).click()
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await expect.poll(read).toEqual(['one', 'three'])
  await page.locator('.bn-editor:focus').waitFor()
  await page.keyboard.press('Control+z')
  expect(await read()).toEqual(['one', 'two', 'three'])

  await page.getByText('one').dblclick()
  await page.getByRole('button', { name: 'Create link' }).click()
  await page.keyboard.press('Escape')
  await page.locator('.bn-editor:focus').waitFor()
})

test('whoever writes on after Escape loses no letter', async () => {
  await write([paragraph('Up at six'), paragraph('Rain')])
  await writeBehind(page.getByText('Up at six'), '.')
  await page.keyboard.press('Escape')
  await page.locator('.bn-editor:not(:focus)').waitFor()
  await page.keyboard.type(' Ana drove.')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Enter')
  await page.keyboard.type('I slept.')
  expect(await read()).toEqual(['Up at six. Ana drove.', 'I slept.', 'Rain'])
})

test('whoever comes back from a search writes on at the cursor, whatever the day begins with', async () => {
  for (const type of ['checkListItem', 'divider', 'image']) {
    await write([{ type }, paragraph('one'), paragraph('two')])
    const before = await read()
    await page.evaluate(async () => {
      const search = document.body.appendChild(document.createElement('input'))
      search.focus()
      await new Promise(requestAnimationFrame)
      document.querySelector<HTMLElement>('.bn-editor')?.focus()
      search.remove()
    })
    await page.keyboard.type(' three')
    expect(await read()).toEqual(before.with(2, 'two three'))
  }
})

test.each([
  ['indented', 'bulletListItem', ['shopping', 'milk and eggs', '[photo]']],
  ['in a closed list', 'toggleListItem', ['shopping and eggs', 'milk', '[photo]']],
])('whoever opens the day writes on behind its last words: %s', async (_case, type, written) => {
  const day = [{ type, content: 'shopping', children: [paragraph('milk')] }, photo]
  await page.evaluate((day) => Reflect.get(window, 'journalEditor').show(day), day)
  await page.getByText('shopping').waitFor()
  await page.evaluate(() => Reflect.get(window, 'journalEditor').handle.focusEnd())
  await page.keyboard.type(' and eggs')
  expect(await read()).toEqual(written)
})

test('in a dialog Escape closes an open menu, and only then the dialog', async () => {
  await page.evaluate(() => Reflect.get(window, 'journalEditor').show([{ type: 'paragraph' }], { inDialog: true }))
  await page.locator('.bn-inline-content').click()
  for (const typed of ['/', ' :smi']) {
    await page.keyboard.type(typed)
    await page.getByRole('option').first().waitFor()
    await page.keyboard.press('Escape')
    await page.getByRole('option').first().waitFor({ state: 'detached' })
  }
  await page.keyboard.type('!')
  expect(await read()).toEqual(['/ :smi!'])
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
})

test('keys that write or delete take the place of everything that is selected, and can be undone', async () => {
  await write([photo, paragraph('one'), paragraph('two')])
  for (const key of ['Enter', 'Shift+Enter', 'Control+Backspace', 'Control+Delete']) {
    await page.keyboard.press('Control+a')
    await page.keyboard.press(key)
    expect(await read()).toEqual([''])
    await page.keyboard.press('Control+z')
    expect(await read()).toEqual(['[photo]', 'one', 'two'])
  }
})

test('after Escape in the colours of selected words the keys are those of the text', async () => {
  await write([paragraph('words')])
  await page.getByText('words').dblclick()
  await page.getByRole('button', { name: 'Colors' }).press('Enter')
  await page.getByRole('button', { name: 'Text: Green' }).press('Escape')
  await page.locator('.bn-editor:focus').waitFor()
  await page.keyboard.type('new')
  expect(await read()).toEqual(['new'])
})

test('a colour from the menu of a selected block is that of all selected ones', async () => {
  await write([paragraph('one'), paragraph('two'), paragraph('three')])
  await page.getByText('one').click()
  await page.getByText('two').click({ modifiers: ['Shift'] })
  await page.getByText('two').hover()
  await page.getByRole('button', { name: 'Open block menu' }).click()
  await page.getByRole('menuitem', { name: 'Colors' }).click()
  await page.getByRole('button', { name: 'Background: Green' }).click()
  const day = await page.evaluate<EntryBlock[]>(() => Reflect.get(window, 'journalEditor').handle.getContent())
  expect(day.slice(0, 3).map(({ props }) => props?.backgroundColor)).toEqual(['green', 'green', 'default'])
})

test('the marks of a list stand where its script begins, also those of a new item', async () => {
  const item = (content: string) => ({ type: 'bulletListItem', content })
  await write([item('לחם'), item(''), item('Bread'), item('')])
  const directions = await page
    .locator('[data-content-type=bulletListItem]')
    .evaluateAll((items) => items.map((item) => getComputedStyle(item).direction))
  expect(directions).toEqual(['rtl', 'rtl', 'ltr', 'ltr'])
})

test('cells that are cut and pasted again write over no others', async () => {
  const rows = ['a b c', 'd e f', 'g h i'].map((cells) => ({ cells: cells.split(' ') }))
  await write([{ type: 'table', content: { type: 'tableContent', rows } }, paragraph()])
  const cell = (words: string) => page.locator('.bn-editor td', { hasText: words })
  await cell('a').hover()
  await page.mouse.down()
  await cell('e').hover()
  await page.mouse.up()
  await paste({ text: await takeCopy('cut') })
  expect(await page.locator('.bn-editor td').allTextContents()).toEqual([...'abcdefghi'])
})

test('words dropped from another program are taken as if pasted', async () => {
  await write([paragraph('Far')])
  await page.locator('.bn-inline-content').evaluate((words) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.setData('text/html', '<p>: 10<sup>6</sup> m</p>')
    const { left, top } = words.getBoundingClientRect()
    const place = { clientX: left + 200, clientY: top + 10 }
    document.querySelector<HTMLElement>('.bn-editor')?.blur()
    words.dispatchEvent(new DragEvent('drop', { dataTransfer, ...place, bubbles: true, cancelable: true }))
  })
  await page.keyboard.type('!')
  expect(await read()).toEqual(['Far: 10⁶ m!'])
})

test('a table that is pasted behind words comes after them', async () => {
  await write([paragraph('Plan:')])
  await paste({ text: { 'text/html': '<table><tr><td>a</td></tr></table>' } })
  const day = await page.evaluate<EntryBlock[]>(() => Reflect.get(window, 'journalEditor').handle.getContent())
  expect(day.slice(0, 2).map(({ type, children }) => [type, children?.length])).toEqual([
    ['paragraph', 0],
    ['table', 0],
  ])
})

test('a link is made from selected text and changed where the pointer rests on it', async () => {
  const links = async () =>
    (await page.locator('.bn-editor a').evaluateAll((all) => all.map((a) => a.getAttribute('href')))).join()
  const address = page.getByRole('textbox', { name: 'Edit URL' })
  await write([paragraph('words')])
  await page.getByText('words').dblclick()
  await page.getByRole('button', { name: 'Create link' }).click()
  await address.fill(' example.org/map ')
  await address.press('Enter')
  await expect.poll(links).toBe('https://example.org/map')
  await page.locator('.bn-editor:focus').waitFor()
  await page.keyboard.type(' more')
  expect(await read()).toEqual(['words more'])

  await page.mouse.move(0, 0)
  await page.locator('.bn-editor a').hover()
  await address.fill('javascript:alert(1)')
  expect(await page.getByRole('button', { name: 'Confirm link' }).isDisabled()).toBe(true)
  await address.press('Enter')
  expect(await links()).toBe('https://example.org/map')
  await page.getByRole('button', { name: 'Remove link' }).click()
  await expect.poll(links).toBe('')
})

test.each<[string, object]>([
  ['a block', { type: 'timeline', content: 'words', children: [paragraph('nested')] }],
  ['a style', { type: 'paragraph', content: [{ type: 'text', text: 'words', styles: { glow: true } }] }],
])('a day with %s of a newer version can be read, and is never changed', async (_case, block) => {
  await write([block, paragraph('after')], '!')
  expect((await read()).filter((words) => words !== 'nested')).toEqual(['words', 'after'])
  expect(await problem()).toEqual([expect.stringContaining('newer')])
  expect(await page.evaluate('journalEditor.changes')).toBe(0)
})

test('images that an entry may not hold are taken out, without what is nested in them', async () => {
  await write([{ type: 'image', props: { url: IMAGE }, children: [paragraph('nested')] }, paragraph('words')])
  await page.evaluate(() => {
    const { handle } = Reflect.get(window, 'journalEditor')
    handle.removeImages([handle.getContent()[0].id])
  })
  expect(await read()).toEqual(['nested', 'words'])
})

test('a correction replaces the misspelled word, in a menu that stays inside the window', async () => {
  const { width, height } = page.viewportSize() ?? { width: 0, height: 0 }
  await page.evaluate(
    ([x, y]) => {
      const menu = { x, y, dictionarySuggestions: ['which', 'witch'], misspelledWord: 'whihc' }
      Reflect.get(window, 'fakeBridge').notify('spellcheck:context-menu', menu)
    },
    [width, height],
  )
  const menu = page.getByRole('menu')
  const end = async () => {
    const box = await menu.boundingBox()
    return box && [box.x + box.width, box.y + box.height]
  }
  await expect.poll(end).toEqual([width - 8, height - 8]) // it gets its place a moment after it is drawn
  expect(await menu.getByRole('menuitem').allTextContents()).toEqual(['which', 'witch', 'Add to dictionary'])
  await menu.getByRole('menuitem', { name: 'which' }).click()
  await menu.waitFor({ state: 'detached' })
  expect(await page.evaluate('fakeBridge.callsOf("spellcheck:replace")')).toEqual([['which']])
})

test('corrections are chosen by keyboard too, and whoever writes on closes their menu', async () => {
  await write([paragraph('whihc')])
  await writeBehind(page.getByText('whihc'), '!')
  const menu = page.getByRole('menu')
  const offer = async () => {
    await page.evaluate(() => {
      const words = { x: 9, y: 9, dictionarySuggestions: ['which', 'witch'], misspelledWord: 'whihc' }
      Reflect.get(window, 'fakeBridge').notify('spellcheck:context-menu', words)
    })
    await menu.waitFor()
  }
  await offer()
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  await menu.waitFor({ state: 'detached' })
  expect(await page.evaluate('fakeBridge.callsOf("spellcheck:replace").at(-1)')).toEqual(['witch'])
  await offer()
  await page.keyboard.press('?')
  await menu.waitFor({ state: 'detached' })
  expect(await read()).toEqual(['whihc!?'])
})
