import { expect, test } from 'vitest'
import { getEntryAttachmentReferences } from '#shared/entry-images.ts'
import { countWords, isContentEmpty } from './entry-content.ts'

const text = (...runs: string[]) => runs.map((run) => ({ type: 'text', text: run, styles: {} }))
const paragraph = (content: unknown, children: unknown[] = []) => ({ type: 'paragraph', content, children })

test.each([
  ['no document', null, true],
  ['white space', ' \n', true],
  ['no blocks', '[]', true],
  ['an object instead of blocks', '{}', true],
  ['nested empty paragraphs', [paragraph([], [paragraph([])]), null], true],
  ['a word in a nested paragraph', [paragraph([], [paragraph(text('Hm'))])], false],
  ['an empty heading', [{ type: 'heading', content: [] }], false],
  ['an image', [{ type: 'image' }], false],
])('whether the content is empty: %s', (_case, content, empty) => {
  expect(isContentEmpty(typeof content === 'object' && content ? JSON.stringify(content) : content)).toBe(empty)
})

test('refuses text that is not JSON, without quoting it', () => {
  expect(() => isContentEmpty('Dear diary')).toThrow(/^Entry content must be valid block JSON$/)
})

test.each([
  ['quotation marks are part of the words', 6, [paragraph(text('He said "hi there" and left'))]],
  ['a partly bold word counts once', 2, [paragraph(text('half', 'bold word'))]],
  [
    'line breaks and blocks separate words',
    4,
    [paragraph(text('one\ntwo')), paragraph(text('three'), [paragraph(text('four'))])],
  ],
  [
    'each Chinese or Japanese character counts as a word',
    12,
    [paragraph(text('我和小明去湖边，“很冷”…… with Ana'), [paragraph(text('海'))])],
  ],
  ['symbols between spaces count as words', 5, [paragraph(text('Ana & I – swimming'))]],
  ['words of links count', 3, [paragraph([...text('see '), { type: 'link', href: 'x', content: text('this page') }])]],
  [
    'table cells separate words',
    3,
    [
      {
        type: 'table',
        content: { type: 'tableContent', rows: [{ cells: [text('a'), { type: 'tableCell', content: text('b c') }] }] },
      },
    ],
  ],
])('counts words: %s', (_case, words, blocks) => {
  expect(countWords(JSON.stringify(blocks))).toBe(words)
})

test('returns each image of an entry once, in the order of the page', () => {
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
