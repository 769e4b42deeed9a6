/** Registers the handlers for the windows' requests, and calls them. */

import type { RequestChannel, Requests } from '#shared/bridge/contract.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { getActiveUserId, NO_OPEN_JOURNAL } from '../db/connection.ts'

type Result<Channel extends RequestChannel> = ReturnType<Requests[Channel]> | Promise<ReturnType<Requests[Channel]>>

// The type of each channel's handler. `handleWhenUnlocked` looks the type up here instead of using a generic function
// type. With a generic type, the compiler would treat a handler's result `{ success: true }` as `{ success: boolean }`,
// and report an error.
type Handlers = {
  [Channel in RequestChannel]: (...args: Parameters<Requests[Channel]>) => Result<Channel>
}
type WindowHandlers = {
  [Channel in RequestChannel]: (window: ShellWindow, ...args: Parameters<Requests[Channel]>) => Result<Channel>
}
type AnyHandler = (window: ShellWindow, ...args: never[]) => unknown
type AnyFunction = (...args: never[]) => unknown

const handlers = new Map<string, AnyHandler>()

/**
 * What a window gets while the journal is locked: the result `resultWhenLocked`, or an error with the message
 * `errorWhenLocked`.
 */
type LockedResponse<Channel extends RequestChannel> =
  { resultWhenLocked: ReturnType<Requests[Channel]> } | { errorWhenLocked: string }

/**
 * Registers the handler of a channel, which is only called while the journal is unlocked. While the journal is locked,
 * the window gets an error, unless `whenLocked` says otherwise:
 *
 *     handleWhenUnlocked('db:threads:getById', getThreadById)                                  error `NO_OPEN_JOURNAL`
 *     handleWhenUnlocked('db:pinned:pin', { errorWhenLocked: 'Not authenticated' }, pinItem)   this error
 *     handleWhenUnlocked('db:threads:getAll', { resultWhenLocked: [] }, getAllThreads)         an empty list
 *
 * If a handler throws, the window's request rejects with the same message. A handler must check its arguments before it
 * relies on their types, because a malicious page can send anything.
 */
export function handleWhenUnlocked<Channel extends RequestChannel>(channel: Channel, handler: Handlers[Channel]): void
export function handleWhenUnlocked<Channel extends RequestChannel>(
  channel: Channel,
  whenLocked: LockedResponse<Channel>,
  handler: Handlers[Channel],
): void
export function handleWhenUnlocked(
  channel: RequestChannel,
  ...rest: [handler: AnyFunction] | [whenLocked: LockedResponse<RequestChannel>, handler: AnyFunction]
): void {
  const defaultResponse = { errorWhenLocked: NO_OPEN_JOURNAL }
  const [whenLocked, handler] = rest.length === 2 ? rest : [defaultResponse, rest[0]]
  registerHandler(channel, (_window, ...args) => callIfUnlocked(whenLocked, () => handler(...args)))
}

/** Like `handleWhenUnlocked`, but the handler also gets the window that sent the request. */
export function handleWithWindowWhenUnlocked<Channel extends RequestChannel>(
  channel: Channel,
  whenLocked: LockedResponse<Channel>,
  handler: WindowHandlers[Channel],
): void {
  const callHandler = handler as AnyHandler
  registerHandler(channel, (window, ...args) => callIfUnlocked(whenLocked, () => callHandler(window, ...args)))
}

function callIfUnlocked(whenLocked: LockedResponse<RequestChannel>, callHandler: () => unknown): unknown {
  // Don't replace this with a check whether the database is open. The database can stay open after the journal was
  // locked, for example for a running sync cycle.
  if (getActiveUserId()) return callHandler()
  if ('errorWhenLocked' in whenLocked) throw new Error(whenLocked.errorWhenLocked)
  return whenLocked.resultWhenLocked
}

/**
 * Registers a handler that is also called while the journal is locked. The request that unlocks the journal needs this,
 * for example. A handler that reads the journal must first check that the journal is unlocked.
 */
export function handleEvenWhenLocked<Channel extends RequestChannel>(
  channel: Channel,
  handler: Handlers[Channel],
): void {
  const callHandler = handler as AnyFunction
  registerHandler(channel, (_window, ...args) => callHandler(...args))
}

/** Like `handleEvenWhenLocked`, but the handler also gets the window that sent the request. */
export function handleWithWindowEvenWhenLocked<Channel extends RequestChannel>(
  channel: Channel,
  handler: WindowHandlers[Channel],
): void {
  registerHandler(channel, handler as AnyHandler)
}

function registerHandler(channel: RequestChannel, handler: AnyHandler) {
  if (handlers.has(channel)) throw new Error(`Channel "${channel}" already has a handler`)
  handlers.set(channel, handler)
}

/** Called for every request from a page. */
export async function answerRequest(channel: string, args: unknown[], window: ShellWindow): Promise<unknown> {
  const handler = handlers.get(channel)
  if (!handler) throw new Error(`No handler for "${channel}"`)
  return await handler(window, ...(args as never[]))
}

/** Returns the id of the user whose journal is unlocked, or throws an error. */
export function requireActiveUserId(): string {
  const userId = getActiveUserId()
  if (!userId) throw new Error('No active user')
  return userId
}
