import type { IncomingHttpHeaders, Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { userInfo } from 'node:os'

/**
 * Whether a request names this machine by one of its own names. A page on the web can give a name of its own this machine's
 * address, and would otherwise count as coming from here.
 */
export const isAddressedHere = ({ host = '' }: IncomingHttpHeaders) => /^(127\.0\.0\.1|localhost)(:\d+)?$/.test(host)

/** In every answer of the local services, whose they are. */
export const USER_HEADER = 'x-orvale-local-service'
export const THIS_USER = encodeURIComponent(nameOfUser())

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
