/*
 * Tests the three ways between windows and the main process, and the payload check, without real
 * windows. Requests and messages are fed in where a page's calls would arrive, and notices are
 * caught by simple objects with a mocked `send`. Handlers, listeners and notice windows live in
 * module-level collections, so what one test registers is still there in the next.
 */
import { expect, test, vi } from 'vitest'
import { z } from 'zod'
import type { ShellWindow } from '#shell/shell.ts'
import { onWindowMessage, receiveMessage } from './messages.ts'
import { notifyWindows, notifyWindowsSoon, registerNoticeWindow } from './notices.ts'
import { IpcValidationError, parseIpcPayload } from './payload.ts'
import { answerRequest, handleEvenWhenLocked, handleWithWindowEvenWhenLocked } from './requests.ts'

/**
 * Handlers only pass the window along, so an empty object is enough to check its identity.
 */
const window = {} as ShellWindow

test('a request gets the result of its handler, or its error message', async () => {
  handleEvenWhenLocked('db:isInitialized', async () => true)
  // This handler throws synchronously, but `answerRequest` is async, so the caller sees a
  // rejection.
  handleEvenWhenLocked('db:settings:get', () => {
    throw new Error('Not authenticated')
  })
  handleWithWindowEvenWhenLocked('window:get-state', (sender) => {
    expect(sender).toBe(window)
    return { isMaximized: true, isFullScreen: false, isFocused: true }
  })
  await expect(answerRequest('db:isInitialized', [], window)).resolves.toBe(true)
  await expect(answerRequest('db:settings:get', [], window)).rejects.toThrow(/^Not authenticated$/)
  await expect(answerRequest('window:get-state', [], window)).resolves.toMatchObject({ isMaximized: true })
  // No test registers this channel, so the lookup fails before the arguments matter.
  await expect(answerRequest('search:query', [{ term: '' }], window)).rejects.toThrow('No handler for "search:query"')
})

test('a message reaches all listeners, even if one of them throws', () => {
  const listener = vi.fn()
  // Destructuring null throws a TypeError, which makes this the failing listener for the first
  // message. It is added first, so the mock is called after the failure.
  onWindowMessage('sync:writing-activity', ({ source }) => void source.length)
  const stop = onWindowMessage('sync:writing-activity', listener)
  receiveMessage('sync:writing-activity', [null])
  stop()
  // The mock was removed by `stop()`, so its only recorded call is the one with null.
  receiveMessage('sync:writing-activity', [{ source: 'journal' }])
  expect(listener.mock.calls).toEqual([[null]])
})

test('notices reach all open windows, and repeated ones are sent once per turn of the event loop', async () => {
  const open = { isDestroyed: false, send: vi.fn() }
  const destroyed = { isDestroyed: true, send: vi.fn() }
  const closed = { isDestroyed: false, send: vi.fn() }
  for (const target of [open, destroyed]) registerNoticeWindow(target)
  // Calling the returned function at once removes the window again.
  registerNoticeWindow(closed)()

  notifyWindowsSoon('chat:attention-changed')
  notifyWindowsSoon('chat:attention-changed')
  notifyWindowsSoon('analysis:scheduling-changed')
  notifyWindows('app-update:ready-changed', true)
  // The scheduled notices were queued as microtasks before this await, so they are sent before the
  // test continues. By then the channel is no longer marked as scheduled, and the next call sends
  // it again.
  await Promise.resolve()
  notifyWindowsSoon('chat:attention-changed')
  await Promise.resolve()

  // `notifyWindows` sends immediately and so comes first, although it was called last. The two
  // early chat notices became one, and the third call adds the final entry.
  expect(open.send.mock.calls).toEqual([
    ['app-update:ready-changed', true],
    ['chat:attention-changed'],
    ['analysis:scheduling-changed'],
    ['chat:attention-changed'],
  ])
  expect(destroyed.send).not.toHaveBeenCalled()
  expect(closed.send).not.toHaveBeenCalled()
})

test('the log of an invalid payload contains the paths but not the values', () => {
  const lines: string[] = []
  const consoleError = vi.spyOn(console, 'error').mockImplementation((...parts) => void lines.push(parts.join(' ')))
  const schema = z.strictObject({ draft: z.strictObject({ text: z.string().max(3) }) })
  const parse = (data: unknown) => () => parseIpcPayload('db:entries:upsert', schema, data)

  // The text has 12 characters where 3 are allowed, so the issue's path is `draft.text`.
  expect(parse({ draft: { text: 'secret words' } })).toThrow(IpcValidationError)
  // Here the payload itself has the wrong type. The issue's path is empty and is logged as
  // `<root>`.
  expect(parse('secret words')).toThrow(/^Invalid payload for IPC handler 'db:entries:upsert'$/)
  expect(parse({ draft: { text: 'abc' } })()).toEqual({ draft: { text: 'abc' } })

  const log = lines.join('\n')
  expect(log).toContain('draft.text')
  expect(log).toContain('<root>')
  expect(log).not.toContain('secret')
  consoleError.mockRestore()
})
