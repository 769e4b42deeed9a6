import { expect, test } from 'vitest'
import { momentMarkdownToPlainText } from './moment-markdown.ts'

test.each([
  ['markup and line breaks', 'We **met**  at the [lake](https://example.org),\\\nearly.', 'We met at the lake, early.'],
  ['blocks stand apart', '# Lake\n\n> Cold.\n\n- one\n- two', 'Lake Cold. one two'],
  ['an image by its name, no raw HTML', '![A boat](boat.png) <b>here</b>\n\n<script>alert(1)</script>', 'A boat here'],
  ['quotes nested too deeply to be read', `${'>'.repeat(10_000)} deep`, `${'>'.repeat(10_000)} deep`],
  ['words alone', 'We swam,  again – “cold!” ', 'We swam, again – “cold!”'],
  ['nothing', ' \n', ''],
  ['no text yet', null, ''],
])('%s', (_case, markdown, text) => {
  expect(momentMarkdownToPlainText(markdown)).toBe(text)
})
