/*
 * Checks the token limits calculated from `MODELS`, and the fallbacks for a stored model or
 * reasoning effort that can't be used.
 */
import { expect, test } from 'vitest'
import {
  getModelSafeContextTokens,
  getReflectInputBudget,
  MODELS,
  normalizeReflectReasoningEffort,
  resolveReflectModel,
} from './models.ts'

test('limits requests so that the model can still write its reply', () => {
  // For 262,144 tokens, the 48,000 kept for the reply set the limit: 214,144. For 1,048,576
  // tokens, the share of 0.85 is lower: 891,289.
  const limits = Object.keys(MODELS).map((model) => [model, getModelSafeContextTokens(model)])
  expect(Object.fromEntries(limits)).toEqual({
    'decision-small': 31_000,
    'decision-medium': 31_000,
    'decision-large': 31_000,
    'nomic-embed-text': 6963,
    'gemma4-31b': 214_144,
    'glm-5-3': 891_289,
    'kimi-k3-1-pro': 214_144,
    'deepseek-v4-1-flash': 891_289,
    'gpt-oss-120b': 83_072,
  })
  expect(getReflectInputBudget('kimi-k3-1-pro')).toBe(26_214)
  expect(() => getModelSafeContextTokens('gone')).toThrow('No chat context window is configured for model gone')
})

// Every object inherits `constructor`, so the last row fails if the lookup accepts more than the
// own keys of `MODELS`.
test.each([
  ['kimi-k3', undefined, 'kimi-k3-1-pro'], // an older id of the same model
  ['gpt-oss-120b', 'kimi-k3-1-pro', 'kimi-k3-1-pro'],
  [null, 'constructor', 'deepseek-v4-1-flash'],
])('with the stored model %s and the last used model %s, a reflection uses %s', (persisted, lastUsed, model) => {
  expect(resolveReflectModel(persisted, lastUsed)).toBe(model)
})

// This model offers `low`, `high` and `max`, so `xhigh` falls back to the default, `high`.
test.each([
  ['xhigh', 'high'],
  ['max', 'max'],
  [undefined, 'high'],
])('changes the reasoning effort %s to %s if the model needs it', (effort, expected) => {
  expect(normalizeReflectReasoningEffort('kimi-k3-1-pro', effort)).toBe(expected)
  expect(() => normalizeReflectReasoningEffort('gemma4-31b', effort)).toThrow(
    'Model gemma4-31b is not available in Chat',
  )
})
