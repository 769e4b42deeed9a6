import { existsSync, readFileSync } from 'node:fs'
import type { IncomingMessage, Server } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { homedir, userInfo } from 'node:os'

/**
 * Returns whether a request was sent by this user, and to `localhost` or `127.0.0.1`. Other host names are refused,
 * because any website can let its own host name point to this machine (DNS rebinding).
 */
export function isFromThisUser({ headers: { host = '' }, socket }: IncomingMessage): boolean {
  const isLocalHostName = /^(127\.0\.0\.1|localhost)(:\d+)?$/.test(host)
  return isConnectionOfThisUser(socket) && isLocalHostName
}

/** Caches the result for each connection, because the check takes some milliseconds. */
function isConnectionOfThisUser(socket: Socket): boolean {
  const cached = ownershipCache.get(socket)
  if (cached !== undefined) return cached
  const isOwn = isTrustedPort(socket.remotePort, socket.localPort)
  ownershipCache.set(socket, isOwn)
  return isOwn
}

const ownershipCache = new WeakMap<Socket, boolean>()

/**
 * Returns whether a port is free, or was opened by this user or root. If `connectedTo` is set, returns instead whether
 * this user or root has opened the connection from `port` to `connectedTo`. This prevents other users of this computer
 * from using the local services, and from taking their ports to receive the journal.
 *
 * macOS and Windows don't tell who has opened a port, so the result is always true there.
 */
export function isTrustedPort(port = 0, connectedTo = 0): boolean {
  if (process.platform !== 'linux') return true
  // Trust root, who can read all files anyway. If Orvale runs in a virtual machine and the browser runs outside of it,
  // a process of root passes on the browser's requests.
  const trustedUserIds = [0, process.getuid?.()]
  return findConnectionOwnerIds(port, connectedTo).every((userId) => trustedUserIds.includes(userId))
}

/**
 * Returns the ids of the users who have opened connections from `port` to `otherPort`. If `otherPort` is 0, returns who
 * listens on `port`.
 */
function findConnectionOwnerIds(port: number, otherPort: number): number[] {
  const connections = CONNECTION_LISTS.filter(existsSync).map((file) => readFileSync(file, 'latin1'))
  // The columns of a line: "<number>: <address>:<port> <other address>:<other port> <four others> <user id> …"
  const toHex = (number: number) => number.toString(16).toUpperCase().padStart(4, '0')
  const portColumns = `:${toHex(port)} \\w+:${toHex(otherPort)} `
  const fourOtherColumns = '(?:\\S+ +){4}'
  const line = new RegExp(`${portColumns}${fourOtherColumns}(?<userId>\\d+)`, 'g')
  return Array.from(connections.join('').matchAll(line), ({ groups }) => Number(groups?.userId))
}

/**
 * Linux lists IPv4 sockets in the first file, and IPv6 sockets in the second one. Both files are needed, because an
 * IPv6 socket may also accept IPv4 connections.
 */
const CONNECTION_LISTS = ['/proc/net/tcp', '/proc/net/tcp6']

/** The local services send `THIS_USER` in this header of each response. It shows which user has started them. */
export const USER_HEADER = 'x-orvale-local-service'
export const THIS_USER = encodeURIComponent(`${getUserName()} (${homedir()})`)

function getUserName(): string {
  try {
    return userInfo().username
  } catch {
    return `${process.getuid?.()}` // in a container, a user may have an id but no name
  }
}

export interface LocalServer {
  url: string
  close(): Promise<void>
}

/** Starts a server that only this machine can reach. Use port 0 for any free port. */
export async function listen(server: Server, port: number): Promise<LocalServer> {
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
