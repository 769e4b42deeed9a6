import type { RequestsWithPrefix } from '#shared/bridge/apis.ts'
import type {
  Listen,
  MessageChannel,
  Messages,
  NoticeChannel,
  Request,
  RequestChannel,
} from '#shared/bridge/contract.ts'

/** The functions with which a page talks to the main process. The desktop shell in `shell/` provides them. */
export interface PageIpc {
  request(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  /** Adds a listener. Returns a function that removes it. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void
}

type ArgumentCount<Method extends (...args: never[]) => unknown> = Required<Parameters<Method>>['length']

type ArgumentCounts<Methods> = {
  [Name in keyof Methods]: Methods[Name] extends (...args: never[]) => unknown ? ArgumentCount<Methods[Name]> : never
}

/** Creates the methods of the API objects. The compiler checks channels and arguments against `shared/bridge/`. */
export interface TypedIpc {
  /**
   * Returns a method that sends a request with its first `argumentCount` arguments and drops the others. This lets a
   * button call such a method directly as its `onClick`, without sending the click event along.
   */
  createRequestMethod<Channel extends RequestChannel>(
    channel: Channel,
    argumentCount: ArgumentCount<Request<Channel>>,
  ): Request<Channel>
  /**
   * Returns an object with a request method for each channel that begins with `prefix`. The keys of `argumentCounts`
   * are the channel names without the prefix, and the values are the numbers of arguments to send.
   */
  createRequestMethods<Prefix extends string>(
    prefix: Prefix,
    argumentCounts: ArgumentCounts<RequestsWithPrefix<Prefix>>,
  ): RequestsWithPrefix<Prefix>
  /** Returns a method that adds a listener for the notices of a channel. */
  createListenMethod<Channel extends NoticeChannel>(channel: Channel): Listen<Channel>
  /** Sends a message that gets no response. */
  send<Channel extends MessageChannel>(channel: Channel, ...args: Parameters<Messages[Channel]>): void
}

export function createTypedIpc(ipc: PageIpc): TypedIpc {
  const createRequestMethod = (channel: string, argumentCount: number) => {
    return (...args: unknown[]) => ipc.request(channel, ...args.slice(0, argumentCount))
  }

  const createRequestMethods = (prefix: string, argumentCounts: Record<string, number>) => {
    const methods: Record<string, unknown> = {}
    for (const [name, argumentCount] of Object.entries(argumentCounts)) {
      methods[name] = createRequestMethod(prefix + name, argumentCount)
    }
    // The compiler can't work out the type of this object, because it depends on `prefix`. So return `never`, which can
    // be assigned to any type.
    return methods as never
  }

  const createListenMethod = (channel: string) => {
    return (listener: (...args: unknown[]) => void) => ipc.on(channel, listener)
  }

  const send = (channel: string, ...args: unknown[]) => ipc.send(channel, ...args)

  return { createRequestMethod, createRequestMethods, createListenMethod, send } as TypedIpc
}
