/*
 * Checks how a streamed chat response is turned into one completion object, without a network. The
 * helpers build server-sent events as text and serve them from an in-memory `Response` whose piece
 * size the caller chooses. Most tests pass such a text through `read` and compare the combined
 * result or the error. Tests that need the callbacks or the cancel spy call
 * `readOpenAiChatCompletionStream` themselves. The last table tests `parseOpenAiUsage` directly,
 * since it needs no stream.
 */
import { expect, test, vi } from 'vitest'
import { isCausedByText } from './errors.ts'
import { parseOpenAiUsage, readOpenAiChatCompletionStream } from './event-stream.ts'

/** Creates a response that arrives in pieces of this size, which can end inside an event or a character. */
function streamResponse(text: string, pieceBytes = 1e6) {
  // The text is cut after encoding, so a cut can separate the two bytes of "ü".
  const bytes = new TextEncoder().encode(text)
  const cancelled = vi.fn()
  let position = 0
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      // `slice` stops at the end of the array, so the last piece may be shorter. The stream closes
      // only on the pull after it.
      if (position >= bytes.length) return controller.close()
      controller.enqueue(bytes.slice(position, position + pieceBytes))
      position += pieceBytes
    },
    cancel: cancelled,
  })
  return {
    cancelled,
    response: new Response(body, { headers: { 'content-type': 'text/event-stream; charset=utf-8' } }),
  }
}

/**
 * An omitted `requireDone` is passed on as undefined, so the reader's default of true applies.
 */
const read = (text: string, options: { pieceBytes?: number; requireDone?: boolean } = {}) =>
  readOpenAiChatCompletionStream({
    response: streamResponse(text, options.pieceBytes).response,
    requestId: 'r1',
    requestModel: 'requested-model',
    requireDone: options.requireDone,
  })

/**
 * `rest` is spread last, so it can replace `choices`. The usage event below relies on this to send
 * an empty list.
 */
const event = (choice: object, rest: object = {}) => `data: ${JSON.stringify({ choices: [choice], ...rest })}\n\n`
const contentEvent = (content: string) => event({ index: 0, delta: { content } })
const DONE = 'data: [DONE]\n\n'

test.each([1, 3, 7, 1e6])('combines a response that arrives in pieces of %i bytes', async (pieceBytes) => {
  // The first two events have no data line and must be skipped. The fourth spreads its JSON over
  // two data lines, which are joined with a line break before parsing.
  const text = [
    ': a comment\n\n',
    'event: ping\r\n\r\n',
    event({ index: 0, delta: { role: 'assistant', content: 'Grüße ' } }, { id: 'c1', object: 'chat.completion.chunk' }),
    'data: {"choices":\r\ndata: [{"index":0,"delta":{"content":"🐈‍⬛"}}]}\r\n\r\n',
    event({ index: 0, delta: { reasoning: 'hm' }, finish_reason: 'length' }),
    event({}, { choices: [], usage: { prompt_tokens: 2, completion_tokens: 3, total_tokens: 5 } }),
    'data: [DONE]', // the empty line after it is missing
  ].join('')
  // No event names a model, so the requested one is returned. `created` falls back to the clock,
  // so only its type can be compared.
  expect(await read(text, { pieceBytes })).toEqual({
    id: 'c1',
    object: 'chat.completion',
    created: expect.any(Number),
    model: 'requested-model',
    choices: [
      {
        index: 0,
        message: { role: 'assistant', content: 'Grüße 🐈‍⬛', reasoning_content: 'hm' },
        finish_reason: 'length',
      },
    ],
    usage: { prompt_tokens: 2, completion_tokens: 3, total_tokens: 5 },
  })
})

test('returns tool calls in their order, and reports the start of each only once', async () => {
  // `JSON.stringify` leaves out undefined members, so an omitted id or name is really absent from
  // the event.
  const toolCallEvent = (index: number, id?: string, name?: string, text?: string) =>
    event({ index: 0, delta: { tool_calls: [{ index, id, function: { name, arguments: text } }] } })
  const onToolCallStart = vi.fn()
  // Call 1 is complete with its first event. Call 0 gets its name only in the fourth event, whose
  // empty id must not overwrite "a". Call 2 never gets a name, so it is neither reported nor
  // returned.
  const { response } = streamResponse(
    [
      toolCallEvent(1, 'b', 'find', '{"q":'),
      toolCallEvent(0, 'a'),
      toolCallEvent(1, undefined, undefined, '1}'),
      toolCallEvent(0, '', 'get', ''),
      toolCallEvent(2, 'c'),
    ]
      .concat(DONE)
      .join(''),
  )
  const { choices } = await readOpenAiChatCompletionStream({
    response,
    requestId: 'r',
    requestModel: 'm',
    callbacks: { onToolCallStart },
  })
  expect(choices?.[0]?.message?.tool_calls).toEqual([
    { id: 'a', type: 'function', function: { name: 'get', arguments: '' } },
    { id: 'b', type: 'function', function: { name: 'find', arguments: '{"q":1}' } },
  ])
  // Starts are reported in the order in which calls become complete, here 1 before 0, while the
  // result above is sorted by index.
  expect(onToolCallStart.mock.calls).toEqual([
    [{ index: 1, id: 'b', name: 'find' }],
    [{ index: 0, id: 'a', name: 'get' }],
  ])
})

// The last column tells whether the error is marked as caused by the text. Only the missing
// "[DONE]" is not, because there the stream merely stopped early.
test.each([
  ['ends without "[DONE]"', contentEvent('Dear'), 'Streaming chat completion ended without DONE marker', false],
  [
    'continues after "[DONE]"',
    DONE + contentEvent('x'),
    'Streaming chat completion returned data after DONE marker',
    true,
  ],
  ['has no content', DONE, 'Streaming chat completion returned no choices', true],
  ['contains invalid JSON', 'data: {"my secret\n\n', 'Failed to parse streaming chat chunk', true],
])("a stream that %s causes an error that doesn't quote it", async (_case, text, message, isUnusable) => {
  // Turning the rejection into a value allows two checks on one error. If `read` succeeded, the
  // message check would fail.
  const error = await read(text).catch((thrown) => thrown)
  expect(error.message).toBe(message)
  expect(isCausedByText(error)).toBe(isUnusable)
})

test('rejects a response during which the model has failed', async () => {
  // Content and "[DONE]" are both present, so only the check of the `error` field can reject this
  // stream.
  const text = `${contentEvent('half a')}data: {"error":{"message":"out of memory"}}\n\n${DONE}`
  await expect(read(text)).rejects.toThrow('The model failed during its response')
})

test('returns an incomplete response if the end is not required', async () => {
  const { choices } = await read(contentEvent('Dear'), { requireDone: false })
  // No event carried a finish reason, so "stop" is the builder's default.
  expect(choices?.[0]).toMatchObject({ message: { content: 'Dear' }, finish_reason: 'stop' })
})

test('cancels the stream after an error', async () => {
  // The broken event is exactly 14 bytes long, so the error occurs while later pieces are still
  // waiting. In a single piece, the source could already be closed, and `cancel` would not reach
  // it.
  const { response, cancelled } = streamResponse(`data: broken\n\n${contentEvent('on and on')}`, 14)
  await expect(readOpenAiChatCompletionStream({ response, requestId: 'r', requestModel: 'm' })).rejects.toThrow()
  expect(cancelled).toHaveBeenCalled()
})

// Unknown fields are dropped, and one count of the wrong type discards the whole usage. Cached
// tokens may equal the prompt tokens, as in 4 of 4, but 5 of 4 removes only the details.
test.each([
  [
    { prompt_tokens: 1, completion_tokens: 2, total_tokens: 3, extra: 1 },
    { prompt_tokens: 1, completion_tokens: 2, total_tokens: 3 },
  ],
  [{ prompt_tokens: 1, completion_tokens: 2, total_tokens: '3' }, undefined],
  [
    { prompt_tokens: 4, completion_tokens: 0, total_tokens: 4, prompt_tokens_details: { cached_tokens: 4 } },
    { prompt_tokens: 4, completion_tokens: 0, total_tokens: 4, prompt_tokens_details: { cached_tokens: 4 } },
  ],
  [
    { prompt_tokens: 4, completion_tokens: 0, total_tokens: 4, prompt_tokens_details: { cached_tokens: 5 } },
    { prompt_tokens: 4, completion_tokens: 0, total_tokens: 4 },
  ],
  [null, undefined],
])('reads the token counts of %o', (usage, expected) => {
  expect(parseOpenAiUsage(usage)).toEqual(expected)
})
