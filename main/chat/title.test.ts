import { expect, test } from 'vitest'
import { generateTitle } from './title.ts'

test('a reflection that begins with a pasted book is named without reading all of it', async () => {
  const signal = AbortSignal.abort()
  const prompt = 'What *is* this?\n\n'.repeat(50_000)
  const start = process.cpuUsage()
  const named = generateTitle({ chatId: 'c', prompt, reply: 'A book.', accessToken: '', proxyUrl: '', signal })
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(500)
  await named
})
