import { expect, test } from 'vitest'
import { momentMarkdownToPlainText } from './moment-markdown.ts'

test.each([
  ['markup and line breaks', 'We **met**  at the [lake](https://example.org),\\\nearly.', 'We met at the lake, early.'],
  ['blocks stand apart', '# Lake\n\n> Cold.\n\n- one\n- two', 'Lake Cold. one two'],
  ['an image by its name', '![A boat](boat.png) here', 'A boat here'],
  ['what looks like HTML', 'met <Ana> and <br>\n\n<div> it', 'met <Ana> and <br> <div> it'],
  ['lines that begin with dates', '24. Dezember\n31. Dezember', '24. Dezember 31. Dezember'],
  ['ranges and what is struck out', '5~6 hours, ~~or~~ 7~8', '5~6 hours, or 7~8'],
  ['who speaks, in lines that look like addresses', '[Anna]: hello\n[^1]: hi', '[Anna]: hello [^1]: hi'],
  ['Chinese in bold type', '**注意：**明天', '注意：明天'],
  ['quotes nested too deeply to be read', `${'>'.repeat(10_000)} deep`, `${'>'.repeat(10_000)} deep`],
  ['words alone', 'We swam,  again – “cold!” ', 'We swam, again – “cold!”'],
  ['nothing', ' \n', ''],
  ['no text yet', null, ''],
])('%s', (_case, markdown, text) => {
  expect(momentMarkdownToPlainText(markdown)).toBe(text)
})
