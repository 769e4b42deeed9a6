import { expect, test } from 'vitest'
import { LINES_WITH_SPECIAL_CHARACTERS, PARTLY_BOLD_LINES } from '#dev/special-characters.ts'
import { contentToText, type EntryBlock } from '../entry-document.ts'
import { momentMarkdownToPlainText } from '../moment-markdown.ts'
import { blockJsonToMarkdown } from './block-markdown.ts'
import { blocksToMarkdown } from './blocks-to-markdown.ts'
import { findTextInMarkdown } from './escapes.ts'
import { markdownToBlocks } from './markdown-to-blocks.ts'

const inlineText = (text: string, styles = {}) => ({ type: 'text', text, styles })
const block = (type: string, text: string, children: EntryBlock[] = [], props?: object): EntryBlock => {
  return { type, ...(props && { props: { ...props } }), content: [inlineText(text)], children }
}

test('text that looks like Markdown is the same after it was written as Markdown and read again', () => {
  const typesAndTexts = (blocks: EntryBlock[]) => blocks.map(({ type, content }) => [type, contentToText(content)])
  for (const line of LINES_WITH_SPECIAL_CHARACTERS) {
    expect(momentMarkdownToPlainText(blocksToMarkdown([block('paragraph', line)]))).toBe(line)
    for (const type of ['paragraph', 'bulletListItem', 'numberedListItem', 'checkListItem', 'quote']) {
      const blocks = [block(type, `${line}\n${line}\n${line}`), block('heading', line), block('paragraph', line)]
      expect(typesAndTexts(markdownToBlocks(blocksToMarkdown(blocks)))).toEqual(typesAndTexts(blocks))
    }
  }
})

test('bold text at a space or punctuation is written so that no "**" is visible', () => {
  expect(PARTLY_BOLD_LINES.map((content) => blocksToMarkdown([{ type: 'paragraph', content }]))).toEqual([
    'I was **very** happy',
    'I was **very** happy',
    'so**mewhere** else',
    '**“Stop!**”she said',
    '**注意**：明天去湖边',
  ])
})

test('a link right after a syntax character is still a link', () => {
  for (const character of ['!', ']', '\\', '<', '*', '_']) {
    const link = { type: 'link', href: 'https://example.org/a', content: [inlineText('lake', {})] }
    const blocks = [{ type: 'paragraph', content: [inlineText(`See${character}`), link] }]
    expect(markdownToBlocks(blocksToMarkdown(blocks))).toEqual(blocks)
  }
})

test('an empty list item or quote keeps its nested items', () => {
  const empty = (type: string, ...children: EntryBlock[]): EntryBlock => ({ type, content: [], children })
  const listWithEmptyItem = [block('bulletListItem', 'eat', [empty('bulletListItem')])]
  expect(markdownToBlocks(blocksToMarkdown(listWithEmptyItem))).toEqual(listWithEmptyItem)
  const nested = [block('bulletListItem', 'bring', [block('bulletListItem', 'tent')]), block('bulletListItem', 'sleep')]
  for (const type of ['bulletListItem', 'numberedListItem']) {
    const list = [empty(type, ...nested)]
    expect(markdownToBlocks(blocksToMarkdown(list))).toEqual(list)
  }
  expect(markdownToBlocks('> * bring\n>   * tent\n> * sleep')).toEqual([empty('quote', ...nested)])
})

test('a nested list that begins with another number than 1 is still a list', () => {
  const list = [block('bulletListItem', 'buy', [block('numberedListItem', 'milk', [], { start: 5 })])]
  expect(markdownToBlocks(blocksToMarkdown(list))).toEqual(list)
})

test.each([
  ['single syntax characters', 'a * b, 5 * 3 *, x_y_z, 1 < 2, R&D, ~10, #1'],
  ['a URL at the end of a line', 'see https://example.org/a_b_c \\\nnext'],
])('adds no backslash to %s', (_case, markdown) => {
  expect(blocksToMarkdown(markdownToBlocks(markdown))).toBe(markdown)
})

test('writes a day with lists, a table and an image', () => {
  const row = (...cells: string[]) => ({ cells: cells.map((cell) => [inlineText(cell)]) })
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
  expect(blocksToMarkdown(blocks)).toBe(`## Plans for May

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
  ['an image', { type: 'image', props: { url: 'sea.jpg' } }],
])('a numbered list after %s begins with 1 again, as in the editor', (_case, separator) => {
  const list = [block('numberedListItem', 'run', [], { start: 1 }), block('numberedListItem', 'eat')]
  expect(blockJsonToMarkdown(JSON.stringify([...list, separator, ...list]))).toBe('1. run\n2. eat\n\n1. run\n2. eat')
})

test('finds words in Markdown that contains them with backslashes', () => {
  expect(findTextInMarkdown('So 3\\*10 \\<b> (or 4\\*12).', '3*10 <b> (or')).toBe('3\\*10 \\<b> (or')
  expect(findTextInMarkdown('So 3\\*10.', '3*11')).toBeNull()
})
