/** Requests of the windows: who answers which channel, and how an answer is found. */

import type { RequestChannel, Requests } from '#shared/bridge/contract.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { getActiveUserId, NO_OPEN_JOURNAL } from '../db/connection.ts'

type Answer<Channel extends RequestChannel> = ReturnType<Requests[Channel]> | Promise<ReturnType<Requests[Channel]>>

// Looked up by channel. Otherwise the compiler would take `{ success: true }` in a handler for `{ success: boolean }`.
type Handlers = {
  [Channel in RequestChannel]: (...args: Parameters<Requests[Channel]>) => Answer<Channel>
}
type WindowHandlers = {
  [Channel in RequestChannel]: (window: ShellWindow, ...args: Parameters<Requests[Channel]>) => Answer<Channel>
}
type AnyHandler = (window: ShellWindow, ...args: never[]) => unknown
type AnyAnswer = (...args: never[]) => unknown

const handlers = new Map<string, AnyHandler>()

/**
 * What a window hears while the journal is locked: this answer, or this refusal. A locked journal can stay open for the
 * sync cycle that still runs, so no request may reach it on the strength of an open file alone.
 */
type WhenLocked<Channel extends RequestChannel> = { locked: ReturnType<Requests[Channel]> } | { refusal: string }

/**
 * Answers a channel while the journal is unlocked. Until then the handler is not called:
 *
 *     handle('db:threads:getById', getThreadById)                          refuses, as if no journal were open
 *     handle('db:threads:getAll', { locked: [] }, getAllThreads)           answers an empty list
 *     handle('db:pinned:pin', { refusal: 'Not authenticated' }, pinItem)   refuses in these words
 *
 * What the handler throws rejects the window's request with the same text. The types say what a sound window sends; a
 * handler still checks what it is given before it relies on it.
 */
export function handle<Channel extends RequestChannel>(channel: Channel, handler: Handlers[Channel]): void
export function handle<Channel extends RequestChannel>(
  channel: Channel,
  whenLocked: WhenLocked<Channel>,
  handler: Handlers[Channel],
): void
export function handle(channel: RequestChannel, ...rest: [AnyAnswer] | [WhenLocked<RequestChannel>, AnyAnswer]): void {
  const [whenLocked, answer] = rest.length === 2 ? rest : [{ refusal: NO_OPEN_JOURNAL }, rest[0]]
  register(channel, (_window, ...args) => whileUnlocked(whenLocked, () => answer(...args)))
}

/** Like `handle`, for requests that concern the window that sent them. */
export function handleWithWindow<Channel extends RequestChannel>(
  channel: Channel,
  whenLocked: WhenLocked<Channel>,
  handler: WindowHandlers[Channel],
): void {
  const answer = handler as AnyHandler
  register(channel, (window, ...args) => whileUnlocked(whenLocked, () => answer(window, ...args)))
}

function whileUnlocked(whenLocked: WhenLocked<RequestChannel>, answer: () => unknown): unknown {
  if (getActiveUserId()) return answer()
  if ('refusal' in whenLocked) throw new Error(whenLocked.refusal)
  return whenLocked.locked
}

/** For what has to work without a journal too: the keys, the app state, the program itself. It protects nothing. */
export function handleAlways<Channel extends RequestChannel>(channel: Channel, handler: Handlers[Channel]): void {
  const answer = handler as AnyAnswer
  register(channel, (_window, ...args) => answer(...args))
}

/** Like `handleAlways`, for requests that concern the window that sent them. */
export function handleAlwaysWithWindow<Channel extends RequestChannel>(
  channel: Channel,
  handler: WindowHandlers[Channel],
): void {
  register(channel, handler as AnyHandler)
}

function register(channel: RequestChannel, handler: AnyHandler) {
  if (handlers.has(channel)) throw new Error(`Channel "${channel}" already has a handler`)
  handlers.set(channel, handler)
}

/** The shell calls this for every request of a page. */
export async function answerRequest(channel: string, args: unknown[], window: ShellWindow): Promise<unknown> {
  const handler = handlers.get(channel)
  if (!handler) throw new Error(`No handler for "${channel}"`)
  return await handler(window, ...(args as never[]))
}

/** For a handler that needs the id of the user whose journal is open. */
export function requireActiveUser(): string {
  const userId = getActiveUserId()
  if (!userId) throw new Error('No active user')
  return userId
}
