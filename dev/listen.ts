import { existsSync, readFileSync } from 'node:fs'
import type { IncomingMessage, Server } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { homedir, userInfo } from 'node:os'

/**
 * Returns whether a request was sent by this user, and to `localhost` or `127.0.0.1`. Other host names are refused,
 * because any website can let its own host name point to this machine (DNS rebinding).
 */
export function isFromHere({ headers: { host = '' }, socket }: IncomingMessage): boolean {
  const isOwnUser = ownershipCache.get(socket) ?? isOwnPort(socket.remotePort, socket.localPort)
  ownershipCache.set(socket, isOwnUser)
  return isOwnUser && /^(127\.0\.0\.1|localhost)(:\d+)?$/.test(host)
}

/**
 * Whether a connection belongs to this user. Looking this up takes some milliseconds, so it is done once for each
 * connection.
 */
const ownershipCache = new WeakMap<Socket, boolean>()

/**
 * Returns false if another user of this computer has opened a port. With `connectedTo`, returns false if another user
 * has opened the connection from `port` to that port. Other users must not use the local services, nor replace them and
 * receive the journal. Only Linux tells who has opened a connection. On other systems, the result is always true.
 */
export function isOwnPort(port = 0, connectedTo = 0): boolean {
  if (process.platform !== 'linux') return true
  const end = (ofPort: number) => `:${ofPort.toString(16).toUpperCase().padStart(4, '0')} `
  const socket = new RegExp(`${end(port)}\\w+${end(connectedTo)}(?:\\S+ +){4}(\\d+)`, 'g')
  const sockets = SOCKET_TABLES.filter(existsSync).map((file) => readFileSync(file, 'latin1'))
  // Trust root, who can read all files anyway. On a virtual machine, root also forwards the requests of the host's
  // browser.
  const trusted = [0, process.getuid?.()]
  return [...sockets.join('').matchAll(socket)].every(([, user]) => trusted.includes(Number(user)))
}

/**
 * Linux's lists of all connections. Most programs accept IPv4 and IPv6 with the same socket, which is only in the
 * second list.
 */
const SOCKET_TABLES = ['/proc/net/tcp', '/proc/net/tcp6']

/** The header in which the local services send `THIS_USER` with each response. */
export const USER_HEADER = 'x-orvale-local-service'
export const THIS_USER = encodeURIComponent(`${getUserName()} (${homedir()})`)

function getUserName(): string {
  try {
    return userInfo().username
  } catch {
    return `${process.getuid?.()}` // in a container, a user may have an id but no name
  }
}

export interface Listening {
  url: string
  close(): Promise<void>
}

/** Starts a server that only this machine can reach. Use port 0 for any free port. */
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
