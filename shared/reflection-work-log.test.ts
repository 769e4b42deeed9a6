import { expect, test } from 'vitest'
import { parseStoredReflectionWorkLog, serializeReflectionWorkLog } from './reflection-work-log.ts'

const tool = { type: 'tool', name: 'find_moments' }
const log = (items: unknown[], duration_ms: unknown = 1234.5) => ({ version: 1, duration_ms, items })

test('keeps only valid items, and cuts values that are too long', () => {
  const emoji = '🙂'.repeat(8001)
  const input = log([
    { ...tool, status: 'running' },
    { type: 'commentary', content: ` a${emoji}` },
    { type: 'tool', name: 'a b' },
  ])
  const stored = serializeReflectionWorkLog(input)
  expect(stored).toBe(JSON.stringify(log([tool, { type: 'commentary', content: `a${'🙂'.repeat(7999)}` }], 1235)))
  expect(parseStoredReflectionWorkLog(stored)?.duration_ms).toBe(1235)
  expect(parseStoredReflectionWorkLog(JSON.stringify(log([tool], 90_000_000)))?.duration_ms).toBe(86_400_000)
  const tooManyItems = log([{ type: 'commentary', content: ' ' }, ...Array.from({ length: 300 }, () => tool)])
  expect(parseStoredReflectionWorkLog(JSON.stringify(tooManyItems))?.items).toHaveLength(255)
})

test('returns null for an invalid log', () => {
  const invalidLogs = ['{', 'null', '[]', log([]), log([tool], -1), log([tool], '1'), { ...log([tool]), version: 2 }]
  for (const invalidLog of invalidLogs) {
    expect(
      parseStoredReflectionWorkLog(typeof invalidLog === 'string' ? invalidLog : JSON.stringify(invalidLog)),
    ).toBeNull()
  }
})
