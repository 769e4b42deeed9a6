import { expect, test } from 'vitest'
import { momentMarkdownToPlainText } from './moment-markdown.ts'

test.each([
  ['markup and line breaks', 'We **met**  at the [lake](https://example.org),\\\nearly.', 'We met at the lake, early.'],
  ['blocks with a space between them', '# Lake\n\n> Cold.\n\n- one\n- two', 'Lake Cold. one two'],
  ['the name of an image', '![A boat](boat.png) here', 'A boat here'],
  ['text that looks like HTML', 'met <Ana> and <br>\n\n<div> it', 'met <Ana> and <br> <div> it'],
  ['lines that begin with dates', '24. Dezember\n31. Dezember', '24. Dezember 31. Dezember'],
  ['ranges with "~", and text that is struck out', '5~6 hours, ~~or~~ 7~8', '5~6 hours, or 7~8'],
  ['speakers in brackets, which look like link definitions', '[Anna]: hello\n[^1]: hi', '[Anna]: hello [^1]: hi'],
  ['bold Chinese text', '**注意：**明天', '注意：明天'],
  ['quotes that are nested too deeply for the parser', `${'>'.repeat(10_000)} deep`, `${'>'.repeat(10_000)} deep`],
  ['plain text', 'We swam,  again – “cold!” ', 'We swam, again – “cold!”'],
  ['only white space', ' \n', ''],
  ['a missing text', null, ''],
])('converts %s', (_case, markdown, text) => {
  expect(momentMarkdownToPlainText(markdown)).toBe(text)
})
