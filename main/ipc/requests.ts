/** Requests of the windows: who answers which channel, and how an answer is found. */
import type { RequestChannel, Requests } from '#shared/bridge/contract.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { getActiveUserId, NO_OPEN_JOURNAL } from '../db/connection.ts'

type Answer<Channel extends RequestChannel> = ReturnType<Requests[Channel]> | Promise<ReturnType<Requests[Channel]>>

// Looked up by channel, so that the compiler knows the answer while it reads a handler: `{ success: true }` stays true.
type Handlers = {
  [Channel in RequestChannel]: (...args: Parameters<Requests[Channel]>) => Answer<Channel>
}
type WindowHandlers = {
  [Channel in RequestChannel]: (window: ShellWindow, ...args: Parameters<Requests[Channel]>) => Answer<Channel>
}
type AnyHandler = (window: ShellWindow, ...args: never[]) => unknown

const handlers = new Map<string, AnyHandler>()

/**
 * Answers a channel. What the handler throws rejects the window's request with the same text. The types say what a
 * sound window sends; a handler still checks what it is given before it relies on it.
 */
export function handle<Channel extends RequestChannel>(channel: Channel, handler: Handlers[Channel]): void {
  const answer = handler as (...args: never[]) => unknown
  register(channel, (_window, ...args) => answer(...args))
}

/** Like `handle`, for requests that concern the window that sent them. */
export function handleWithWindow<Channel extends RequestChannel>(
  channel: Channel,
  handler: WindowHandlers[Channel],
): void {
  register(channel, handler as AnyHandler)
}

/**
 * Like `handle`, for requests that have no answer of their own without an active user. A locked journal stays open for
 * the sync cycle that still runs, so they have to be kept from it: they fail as if none were open.
 */
export function handleWithJournal<Channel extends RequestChannel>(channel: Channel, handler: Handlers[Channel]): void {
  const answer = handler as (...args: never[]) => unknown
  register(channel, (_window, ...args) => {
    requireActiveUser(NO_OPEN_JOURNAL)
    return answer(...args)
  })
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

/** The user whose journal is open; a request that needs one is refused with `refusal`. */
export function requireActiveUser(refusal = 'No active user'): string {
  const userId = getActiveUserId()
  if (!userId) throw new Error(refusal)
  return userId
}
