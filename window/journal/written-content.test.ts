import { expect, test } from 'vitest'
import { hasWrittenContent } from './written-content.ts'

const text = (words: string) => ({ type: 'text', text: words })
const paragraph = (...content: object[]) => ({ type: 'paragraph', content })

test.each([
  ['nothing', [], false],
  ['spaces', [paragraph(text(' \n'))], false],
  ['images and empty paragraphs', [{ type: 'image', props: {} }, paragraph()], false],
  ['words under an image', [{ type: 'image', props: {}, children: [paragraph(text('Rain'))] }], true],
  ['an empty heading', [{ type: 'heading', content: [] }], true],
  ['only a link', [paragraph({ type: 'link', content: [text('Rain')] })], true],
  ['words under an empty paragraph', [{ ...paragraph(), children: [paragraph(text('Rain'))] }], true],
])('%s: %j has written content: %s', (_case, blocks, isWritten) => {
  expect(hasWrittenContent(blocks)).toBe(isWritten)
})
