/*
 * Checks how texts are counted and cut, and then which parts of a whole request are given up, and
 * in what order, when it is too long for its model. Most tests send a body through `fitRequest`
 * and compare the result with the objects they built. Sizes are chosen in sentences of about 10
 * tokens, so that a request lands just on the intended side of a limit. The expected numbers
 * therefore depend on the limits configured for the named models.
 */
import { expect, test } from 'vitest'
import { configureLogger } from '../logging/logger.ts'
import { countChatRequestTokens, fitsDecisionInput, fitTinfoilRequestBody } from './request-budget.ts'
import { countTextTokens, truncateTextTokens } from './token-count.ts'

configureLogger({ consoleLevel: 'silent', fileLogging: false })

/** Returns a text of about 10 tokens, repeated `count` times. */
const sentences = (count: number) => 'The cello lesson went rather well today, I think. '.repeat(count)

/**
 * Shortening works in place, but only on the parsed copy of this JSON, so the caller's `body`
 * stays intact for comparison.
 */
const fitRequest = (path: string, model: string, body: object) =>
  JSON.parse(fitTinfoilRequestBody({ path, model, body: JSON.stringify(body) }))
const fitChat = (body: object) => fitRequest('v1/chat/completions', 'gpt-oss-120b', body) // this model accepts 83,072 tokens
const image = (name: string) => ({ type: 'image_url', image_url: { url: `data:image/png;base64,${name}` } })

test.each([
  ['', 0],
  ['hello world', 2],
  ['<|endoftext|>', 7],
])('%o has %i tokens', (text, tokens) => {
  expect(countTextTokens(text)).toBe(tokens)
})

// A cut never leaves part of a character: the cat needs more than one token, so nothing of it
// remains. Half an emoji comes back as the replacement character.
test.each([
  ['a short text', 100, 'a short text'],
  ['one two three four', 2, 'one two'],
  ['🐈‍⬛', 1, ''],
  ['half \ud83d an emoji and more', 4, 'half \ufffd an emoji'],
])('%o cut to %i tokens', (text, tokens, expected) => {
  expect(truncateTextTokens(text, tokens)).toBe(expected)
})

test('a request that is short enough is not changed at all', () => {
  // The unusual spaces would be lost if the body were parsed and written again, so they show that
  // the same string is returned.
  const body = '{ "messages" : [ {"role":"user","content":"Hi"} ] }'
  expect(fitTinfoilRequestBody({ path: '/v1/chat/completions', model: 'gemma4-31b', body })).toBe(body)
})

test('shortens the longest text of the conversation, and leaves instructions unchanged', () => {
  // At 10 tokens a sentence this is about 161,500 tokens, plus 2,048 for the image, so about
  // 80,500 must go. The reasoning text alone has about 90,000, so no other text needs a cut.
  const messages = [
    { role: 'system', content: sentences(3000) },
    { role: 'user', content: sentences(4000) },
    { role: 'assistant', content: sentences(100), reasoning_content: sentences(9000) },
    { role: 'user', content: [{ type: 'text', text: sentences(50) }, image('a')] },
  ]
  const fitted = fitChat({ messages })
  expect(countChatRequestTokens(fitted)).toBeLessThanOrEqual(83_072)
  // Each round cuts 16 tokens more than needed, so the result ends slightly below the limit, but
  // not far below it.
  expect(countChatRequestTokens(fitted)).toBeGreaterThan(83_000)
  expect(messages[2]?.reasoning_content).toContain(fitted.messages[2].reasoning_content)
  // With the original reasoning text put back, any difference that is left would be an unwanted
  // change.
  fitted.messages[2].reasoning_content = messages[2]?.reasoning_content
  expect(fitted.messages).toEqual(messages)
})

test.each([
  ['one long message', 1],
  ['thousands of messages', 4000],
])('shortens a chat of 2 MB in %s within three seconds, even if it contains half an emoji', (_case, count) => {
  const system = { role: 'system', content: sentences(100) }
  // A sentence has 50 characters, so 40,000 of them make 2 MB: all in one message, or ten in each
  // of 4,000.
  const chat = Array.from({ length: count }, () => ({
    role: 'user',
    content: `I \ud83d am ${sentences(40_000 / count)}`,
  }))
  // CPU time is measured in microseconds and leaves out time spent waiting, so a busy machine
  // distorts the result less.
  const startUsage = process.cpuUsage()
  const { messages } = fitRequest('v1/chat/completions', 'kimi-k3-1-pro', { messages: [system, ...chat] })
  expect(process.cpuUsage(startUsage).user / 1000).toBeLessThan(3000)
  expect(messages[0]).toEqual(system)
  // Sorting keeps equally long texts in order, so the first of the 4,000 messages are cut and the
  // last keeps its beginning. The dot matches half an emoji as well as its replacement character.
  expect(messages.at(-1).content).toMatch(/^I . am The cello lesson went rather well/)
  expect(countChatRequestTokens({ messages })).toBeGreaterThan(200_000)
})

test('removes all text, then images from the last one on, and only then shortens instructions', () => {
  // Ten images count as 20,480 tokens. With about 67,000 for the instructions that is over 83,072
  // even without the question, so some images must go too.
  const images = Array.from({ length: 10 }, (_, index) => image(String(index)))
  const messages = [
    { role: 'system', content: sentences(6700) },
    { role: 'user', content: sentences(2000) },
    { role: 'user', content: images },
  ]
  const [, question, imageMessage] = fitChat({ messages }).messages
  expect(question.content).toBe('')
  expect(imageMessage.content.length).toBeLessThan(10)
  expect(imageMessage.content).toEqual(images.slice(0, imageMessage.content.length))

  // These instructions are too long on their own, so every image goes. A placeholder replaces the
  // last one, which keeps the content from being an empty list.
  const [system, , emptiedMessage] = fitChat({
    messages: [{ role: 'system', content: sentences(9000) }, ...messages.slice(1)],
  }).messages
  expect(emptiedMessage.content).toEqual([{ type: 'text', text: '[Image omitted to fit context.]' }])
  expect(sentences(9000).startsWith(system.content)).toBe(true)
})

test('shortens the request further if a long response is allowed', () => {
  // About 70,000 tokens would fit by themselves. Only the 100,000 reserved for the response lower
  // the limit, to 31,072.
  const body = { messages: [{ role: 'user', content: sentences(7000) }], max_tokens: 100_000 }
  expect(countChatRequestTokens(fitChat(body))).toBeLessThanOrEqual(131_072 - 100_000)
})

test('a decision request may be as long as its input and its longest question', () => {
  const questions = Array.from({ length: 20 }, (_, index) => ({ name: `T${index}`, instructions: sentences(200) }))
  // Only one question counts, so this is 2,700 sentences and fits. All twenty would make 6,500,
  // far more than the 3,100 that are refused below.
  expect(fitsDecisionInput(sentences(2500), questions)).toBe(true)
  expect(fitsDecisionInput(sentences(2900), questions)).toBe(false)
  const fitted = fitRequest('v1/decisions', 'decision-small', { input: sentences(2900), questions })
  expect(fitted.questions).toEqual(questions)
  expect(sentences(2900).startsWith(fitted.input)).toBe(true)
})

test('shortens only those texts that are too long for the embedding model', () => {
  const embed = (input: unknown) => fitRequest('v1/embeddings', 'nomic-embed-text', { input }).input
  const [short, long] = embed(['short', sentences(1000)])
  // Each text in the list has the whole limit to itself, and is cut exactly to it, without the
  // extra margin used for chats.
  expect([short, countTextTokens(long)]).toEqual(['short', 6963])
  // A list of numbers is one input that is already split into tokens, so its elements are counted.
  expect(embed(Array(9000).fill(7))).toHaveLength(6963)
  expect(countTextTokens(embed(sentences(1000)))).toBe(6963)
})

// Model limits are looked up before the body and the endpoint are checked, so those cases need a
// known model. `toString` exists on every plain object, but must not pass for a model name. Tools
// are never shortened, so too many of them leave nothing to remove.
test.each([
  ['v1/chat/completions', 'gpt-oss-120b', '[]', 'Tinfoil request body must be a JSON object'],
  ['v1/images', 'gpt-oss-120b', '{}', 'No Tinfoil context handling is configured for this endpoint'],
  ['v1/chat/completions', 'toString', '{}', 'No chat context window is configured for model toString'],
  [
    'v1/chat/completions',
    'gpt-oss-120b',
    JSON.stringify({ tools: [sentences(9000)] }),
    'Tinfoil request structure exceeds the model context budget after truncating content',
  ],
])('throws an error for an invalid request to %s for %s', (path, model, body, message) => {
  expect(() => fitTinfoilRequestBody({ path, model, body })).toThrow(message)
})
