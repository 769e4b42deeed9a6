import { existsSync, readFileSync } from 'node:fs'
import type { IncomingMessage, Server } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { homedir, userInfo } from 'node:os'

/**
 * Returns whether a request was sent by this user, and to `localhost` or `127.0.0.1`. Other host names are refused,
 * because any website can let its own host name point to this machine (DNS rebinding).
 */
export function isFromHere({ headers: { host = '' }, socket }: IncomingMessage): boolean {
  const isLocalHostName = /^(127\.0\.0\.1|localhost)(:\d+)?$/.test(host)
  return isConnectionOfThisUser(socket) && isLocalHostName
}

/** The result is cached for each connection, because finding it out takes some milliseconds. */
function isConnectionOfThisUser(socket: Socket): boolean {
  const cached = ownershipCache.get(socket)
  if (cached !== undefined) return cached
  const isOwn = isOwnPort(socket.remotePort, socket.localPort)
  ownershipCache.set(socket, isOwn)
  return isOwn
}

const ownershipCache = new WeakMap<Socket, boolean>()

/**
 * Returns whether a port belongs to this user or isn't in use. With `connectedTo`, checks the connection from `port` to
 * that port. Other users of this computer must not use the local services, or take their ports and receive the journal.
 * On macOS and Windows, this can't be found out, and the result is always true.
 */
export function isOwnPort(port = 0, connectedTo = 0): boolean {
  if (process.platform !== 'linux') return true
  // Trust root, who can read all files anyway. On a virtual machine, root also forwards the requests of the host's
  // browser.
  const trustedUserIds = [0, process.getuid?.()]
  return findUserIds(port, connectedTo).every((userId) => trustedUserIds.includes(userId))
}

/** Returns the ids of the users who have opened the connections between two ports. */
function findUserIds(port: number, otherPort: number): number[] {
  const connections = CONNECTION_LISTS.filter(existsSync).map((file) => readFileSync(file, 'latin1'))
  // A line contains "<address>:<port> <other address>:<other port> ", then four columns, and then the user's id.
  const toHexPort = (number: number) => `:${number.toString(16).toUpperCase().padStart(4, '0')} `
  const line = new RegExp(`${toHexPort(port)}\\w+${toHexPort(otherPort)}(?:\\S+ +){4}(\\d+)`, 'g')
  return [...connections.join('').matchAll(line)].map(([, userId]) => Number(userId))
}

/** Linux lists sockets for IPv4 in the first file. The second one has those for IPv6, and those for both. */
const CONNECTION_LISTS = ['/proc/net/tcp', '/proc/net/tcp6']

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
