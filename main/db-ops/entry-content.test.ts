import { expect, test } from 'vitest'
import { getEntryAttachmentReferences } from '#shared/entry-images.ts'
import { countWords, isContentEmpty } from './entry-content.ts'

const text = (...runs: string[]) => runs.map((run) => ({ type: 'text', text: run, styles: {} }))
const paragraph = (content: unknown, children: unknown[] = []) => ({ type: 'paragraph', content, children })

test.each([
  ['no document', null, true],
  ['white space', ' \n', true],
  ['no block', '[]', true],
  ['an object', '{}', true],
  ['empty paragraphs, one inside the other', [paragraph([], [paragraph([])]), null], true],
  ['a word in a child', [paragraph([], [paragraph(text('Hm'))])], false],
  ['an empty heading', [{ type: 'heading', content: [] }], false],
  ['an image', [{ type: 'image' }], false],
])('%s: nothing to keep', (_case, content, empty) => {
  expect(isContentEmpty(typeof content === 'object' && content ? JSON.stringify(content) : content)).toBe(empty)
})

test('a text that is no document is refused, and not quoted', () => {
  expect(() => isContentEmpty('Dear diary')).toThrow(/^Entry content must be valid block JSON$/)
})

test.each([
  ['quotation marks are no end', 6, [paragraph(text('He said "hi there" and left'))]],
  ['a word that is half bold is one', 2, [paragraph(text('half', 'bold word'))]],
  [
    'line breaks and blocks part words',
    4,
    [paragraph(text('one\ntwo')), paragraph(text('three'), [paragraph(text('four'))])],
  ],
  [
    'Chinese and Japanese count by their signs',
    12,
    [paragraph(text('我和小明去湖边，“很冷”…… with Ana'), [paragraph(text('海'))])],
  ],
  ['marks that stand alone count', 5, [paragraph(text('Ana & I – swimming'))]],
  ['links count', 3, [paragraph([...text('see '), { type: 'link', href: 'x', content: text('this page') }])]],
  [
    'cells count apart',
    3,
    [
      {
        type: 'table',
        content: { type: 'tableContent', rows: [{ cells: [text('a'), { type: 'tableCell', content: text('b c') }] }] },
      },
    ],
  ],
])('words: %s', (_case, words, blocks) => {
  expect(countWords(JSON.stringify(blocks))).toBe(words)
})

test('the images of a document come in its order, each once', () => {
  const [a, b] = ['a', 'b'].map((digit) => `${digit.repeat(8)}-0000-4000-8000-${digit.repeat(12)}`)
  const image = (url: string, name?: string) => ({ type: 'image', props: { url, name } })
  const blocks = [
    paragraph([], [image(`orvale-attachment:${b}`, ' Sea ')]),
    image(`orvale-attachment:${a}`),
    image(`orvale-attachment:${b}`, 'Again'),
    image(''),
    image(`https://example.com/${a}`),
    image(`orvale-attachment:../${a}`),
  ]
  const images = [
    { id: b, name: 'Sea' },
    { id: a, name: '' },
  ]
  expect(getEntryAttachmentReferences(JSON.stringify(blocks))).toEqual(images)
  expect(getEntryAttachmentReferences('[{')).toEqual([])
})
