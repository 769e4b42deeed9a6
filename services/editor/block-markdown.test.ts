import { expect, test, vi } from 'vitest'
import { blockJsonToMarkdown } from './block-markdown.ts'

vi.mock('happy-dom', () => {
  throw new Error('No such package')
})

test('an editor that could not be loaded turns no text into plain words', async () => {
  await expect(blockJsonToMarkdown('[{"type": "paragraph", "content": "A day"}]')).rejects.toThrow()
})
