import { expect, test } from 'vitest'
import { AWKWARD_LINES, BOLD_EDGES } from '#dev/awkward-lines.ts'
import { contentToText, type EntryBlock } from '../entry-document.ts'
import { momentMarkdownToPlainText } from '../moment-markdown.ts'
import { blockJsonToMarkdown } from './block-markdown.ts'
import { findInMarkdown } from './escapes.ts'
import { markdownToBlocks } from './markdown-to-blocks.ts'
import { writeMarkdown } from './write-markdown.ts'

const words = (text: string, styles = {}) => ({ type: 'text', text, styles })
const block = (type: string, text: string, children: EntryBlock[] = [], props?: object): EntryBlock => {
  return { type, ...(props && { props: { ...props } }), content: [words(text)], children }
}

/** Everything that goes from a day to its moments, to the export and into a message goes this way. */
test('awkward lines are read as they were typed, whatever stands around them', () => {
  const typesAndTexts = (blocks: EntryBlock[]) => blocks.map(({ type, content }) => [type, contentToText(content)])
  for (const line of AWKWARD_LINES) {
    expect(momentMarkdownToPlainText(writeMarkdown([block('paragraph', line)]))).toBe(line)
    for (const type of ['paragraph', 'bulletListItem', 'numberedListItem', 'checkListItem', 'quote']) {
      const blocks = [block(type, `${line}\n${line}\n${line}`), block('heading', line), block('paragraph', line)]
      expect(typesAndTexts(markdownToBlocks(writeMarkdown(blocks)))).toEqual(typesAndTexts(blocks))
    }
  }
})

test('bold words show no stars, and no word beside them is lost', () => {
  expect(BOLD_EDGES.map((content) => writeMarkdown([{ type: 'paragraph', content }]))).toEqual([
    'I was **very** happy',
    'I was **very** happy',
    'so**mewhere** else',
    '**“Stop!**”she said',
    '**注意**：明天去湖边',
  ])
})

test('a link right behind a sign stays one', () => {
  for (const sign of ['!', ']', '\\', '<', '*', '_']) {
    const link = { type: 'link', href: 'https://example.org/a', content: [words('lake', {})] }
    const blocks = [{ type: 'paragraph', content: [words(`See${sign}`), link] }]
    expect(markdownToBlocks(writeMarkdown(blocks))).toEqual(blocks)
  }
})

test('an empty item loses nothing that is nested in it, and its mark is no word', () => {
  const empty = (type: string, ...children: EntryBlock[]): EntryBlock => ({ type, content: [], children })
  const begun = [block('bulletListItem', 'eat', [empty('bulletListItem')])]
  expect(markdownToBlocks(writeMarkdown(begun))).toEqual(begun)
  const nested = [block('bulletListItem', 'bring', [block('bulletListItem', 'tent')]), block('bulletListItem', 'sleep')]
  for (const type of ['bulletListItem', 'numberedListItem']) {
    const list = [empty(type, ...nested)]
    expect(markdownToBlocks(writeMarkdown(list))).toEqual(list)
  }
  expect(markdownToBlocks('> * bring\n>   * tent\n> * sleep')).toEqual([empty('quote', ...nested)])
})

test('a list that begins with another number than 1 stays one within another', () => {
  const list = [block('bulletListItem', 'buy', [block('numberedListItem', 'milk', [], { start: 5 })])]
  expect(markdownToBlocks(writeMarkdown(list))).toEqual(list)
})

test.each([
  ['signs that stand alone', 'a * b, 5 * 3 *, x_y_z, 1 < 2, R&D, ~10, #1'],
  ['an address at the end of a line', 'see https://example.org/a_b_c \\\nnext'],
])('no backslash is needed for %s', (_case, markdown) => {
  expect(writeMarkdown(markdownToBlocks(markdown))).toBe(markdown)
})

test('a day is written with its lists, its table and its pictures', () => {
  const row = (...cells: string[]) => ({ cells: cells.map((cell) => [words(cell)]) })
  const blocks: EntryBlock[] = [
    block('heading', 'Plans\nfor May', [], { level: 2 }),
    block('numberedListItem', 'run', [block('bulletListItem', 'far'), block('paragraph', 'or\nnot')], { start: 7 }),
    block('numberedListItem', 'eat'),
    block('checkListItem', 'milk', [], { checked: true }),
    block('bulletListItem', '[ ] bread'),
    { type: 'divider' },
    { type: 'table', content: { type: 'tableContent', rows: [row('Mon', '5 | 6'), row('Tue\nWed', '')] } },
    { type: 'image', props: { url: 'sea.jpg', name: 'sea', caption: 'The *sea*' } },
    block('paragraph', '    far in'),
  ]
  expect(writeMarkdown(blocks)).toBe(`## Plans for May

7. run
   * far

   or\\
   not
8. eat

* [x] milk
* \\[ ] bread

***

|         |        |
| ------- | ------ |
| Mon     | 5 \\| 6 |
| Tue Wed |        |

![sea](sea.jpg)

The \\*sea\\*

   far in`)
})

test.each([
  ['an empty line', block('paragraph', '')],
  ['a photo', { type: 'image', props: { url: 'sea.jpg' } }],
])('a list behind %s counts from one, as on the page', (_case, between) => {
  const list = [block('numberedListItem', 'run', [], { start: 1 }), block('numberedListItem', 'eat')]
  expect(blockJsonToMarkdown(JSON.stringify([...list, between, ...list]))).toBe('1. run\n2. eat\n\n1. run\n2. eat')
})

test('words are found in a text that holds them with backslashes', () => {
  expect(findInMarkdown('So 3\\*10 \\<b> (or 4\\*12).', '3*10 <b> (or')).toBe('3\\*10 \\<b> (or')
  expect(findInMarkdown('So 3\\*10.', '3*11')).toBeNull()
})
