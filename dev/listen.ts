import { existsSync, readFileSync } from 'node:fs'
import type { IncomingMessage, Server } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { homedir, userInfo } from 'node:os'

/**
 * Whether a request comes from this user, and names this machine by one of its own names. A page on the web can give a name of
 * its own this machine's address, and would otherwise count as coming from here.
 */
export function isFromHere({ headers: { host = '' }, socket }: IncomingMessage): boolean {
  const isOwnUser = owners.get(socket) ?? isOwn(socket.remotePort, socket.localPort)
  owners.set(socket, isOwnUser)
  return isOwnUser && /^(127\.0\.0\.1|localhost)(:\d+)?$/.test(host)
}

/** Looked up once a connection, since that takes some milliseconds. */
const owners = new WeakMap<Socket, boolean>()

/**
 * Whether this user has opened a port of this machine, or from it a connection to another. Whoever else has an account here
 * could sign in to the services, or take their place and be sent the journal. Where the system doesn't tell, all are trusted.
 */
export function isOwn(port = 0, connectedTo = 0): boolean {
  if (process.platform !== 'linux') return true
  const end = (ofPort: number) => `:${ofPort.toString(16).toUpperCase().padStart(4, '0')} `
  const socket = new RegExp(`${end(port)}\\w+${end(connectedTo)}(?:\\S+ +){4}(\\d+)`, 'g')
  const sockets = SOCKETS.filter(existsSync).map((file) => readFileSync(file, 'latin1'))
  // Root reads everything anyway, and hands on what a browser outside of a virtual machine asks.
  const trusted = [0, process.getuid?.()]
  return [...sockets.join('').matchAll(socket)].every(([, user]) => trusted.includes(Number(user)))
}

/** Most programs open sockets for both versions of the protocol at once, and such ones stand only in the second. */
const SOCKETS = ['/proc/net/tcp', '/proc/net/tcp6']

/**
 * In every answer of the local services, whose they are. The home folder belongs to it, since their data lies there: the
 * tests have one of their own, which they remove.
 */
export const USER_HEADER = 'x-orvale-local-service'
export const THIS_USER = encodeURIComponent(`${nameOfUser()} (${homedir()})`)

function nameOfUser(): string {
  try {
    return userInfo().username
  } catch {
    return `${process.getuid?.()}` // in a container, a user may be a mere number
  }
}

export interface Listening {
  url: string
  close(): Promise<void>
}

/** Opens a server to this machine alone. Port 0 takes any free one. */
export async function listen(server: Server, port: number): Promise<Listening> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, '127.0.0.1', resolve)
  })
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async close() {
      const closed = new Promise((resolve) => server.close(resolve))
      server.closeAllConnections()
      await closed
    },
  }
}
