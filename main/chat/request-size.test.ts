import { expect, test } from 'vitest'
import { countTextTokens } from '#services/ai/token-count.ts'
import { countTokensUpTo } from './request-size.ts'

test.each([
  ['sentences', 'On day 12 we swam (again!) in the cold lake,  "far"   out.\n\n'],
  ['no spaces', '我们又在冷湖里游泳了。'],
  ['emoji', '🙂👩‍👩‍👧'],
])('counts nearly as many tokens in chunks as in the whole text: %s', async (_case, words) => {
  const text = words.repeat(3000)
  const whole = countTextTokens(text)
  expect(Math.abs((await countTokensUpTo(text, Number.POSITIVE_INFINITY)) - whole)).toBeLessThan(30)
  const counted = await countTokensUpTo(text, 1000)
  expect(counted > 1000 && counted < whole).toBe(true)
})
