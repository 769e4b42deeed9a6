import type { RequestsUnder } from '#shared/bridge/apis.ts'
import type {
  Listen,
  MessageChannel,
  Messages,
  NoticeChannel,
  Notices,
  Request,
  RequestChannel,
} from '#shared/bridge/contract.ts'

/** What the shell hands to the bridge to reach the main process with. */
export interface PageIpc {
  request(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  /** Answers a function that removes exactly this registration. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void
}

type ArgumentCount<Method extends (...args: never[]) => unknown> = Required<Parameters<Method>>['length']

type ArgumentCounts<Methods> = {
  [Name in keyof Methods]: Methods[Name] extends (...args: never[]) => unknown ? ArgumentCount<Methods[Name]> : never
}

/** The line to the main process, typed by the contract. */
export interface Line {
  /**
   * A method that passes its first `count` arguments on. The rest is dropped, so that a method can be given to a button
   * as it is, without sending the click along.
   */
  request<Channel extends RequestChannel>(channel: Channel, count: ArgumentCount<Request<Channel>>): Request<Channel>
  /** The methods of all channels that begin with `prefix`, each with the number of arguments that it passes on. */
  requestsUnder<Prefix extends string>(
    prefix: Prefix,
    counts: ArgumentCounts<RequestsUnder<Prefix>>,
  ): RequestsUnder<Prefix>
  listen<Channel extends NoticeChannel>(channel: Channel): Listen<Channel>
  send<Channel extends MessageChannel>(channel: Channel, ...args: Parameters<Messages[Channel]>): void
}

export function typedLine(ipc: PageIpc): Line {
  const request =
    (channel: string, count: number) =>
    (...args: unknown[]) =>
      ipc.request(channel, ...args.slice(0, count))

  return {
    request: request as Line['request'],
    requestsUnder: <Prefix extends string>(prefix: Prefix, counts: ArgumentCounts<RequestsUnder<Prefix>>) => {
      const methods: Record<string, unknown> = {}
      for (const [name, count] of Object.entries<number>(counts)) methods[name] = request(prefix + name, count)
      return methods as RequestsUnder<Prefix>
    },
    listen:
      <Channel extends NoticeChannel>(channel: Channel): Listen<Channel> =>
      (listener: Notices[Channel]) =>
        ipc.on(channel, listener as (...args: unknown[]) => void),
    send: (channel, ...args) => ipc.send(channel, ...args),
  }
}
