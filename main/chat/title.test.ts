import { expect, test } from 'vitest'
import { generateTitleIfNeeded } from './title.ts'

test('generates a title without reading all of a very long question', async () => {
  const signal = AbortSignal.abort()
  const prompt = 'What *is* this?\n\n'.repeat(50_000)
  const start = process.cpuUsage()
  const named = generateTitleIfNeeded({ chatId: 'c', prompt, reply: 'A book.', accessToken: '', proxyUrl: '', signal })
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(500)
  await named
})
