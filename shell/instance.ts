// One running instance for each folder. A later start hands its arguments to the first one and ends.
import { createHash } from 'node:crypto'
import { chmodSync, constants, mkdirSync, openSync, realpathSync, rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

const PATIENCE_MS = 5000
const MAX_LETTER_LENGTH = 100_000
const RECEIVED = 'received'

/**
 * Answers true when this process is the first, and false when its arguments were handed to the one that already runs.
 * The lock is the system's own and ends with the process: a crash leaves nothing that would keep the next start out.
 */
export async function lockInstance(
  path: string,
  args: string[],
  onLaterStart: (args: string[]) => void,
): Promise<boolean> {
  mkdirSync(path, { recursive: true, mode: 0o700 })
  chmodSync(path, 0o700)
  const folder = realpathSync(path) // one folder may have several paths, but only one lock
  const name = `orvale-${createHash('sha256').update(folder).digest('hex').slice(0, 32)}`
  const mailbox = mailboxAddress(folder, name)

  // The other instance may be just about to open its mailbox, or about to end.
  for (const giveUpAt = Date.now() + PATIENCE_MS; Date.now() < giveUpAt; await sleep(50)) {
    if ((await takeLock(folder, name)) && (await openMailbox(mailbox, onLaterStart))) return true
    if (await handOver(mailbox, args, giveUpAt)) return false
  }
  throw new Error('Another instance is running, but does not answer.')
}

/** Arguments are taken from whoever may enter the folder, or on Windows from the user who opened the pipe. */
function mailboxAddress(folder: string, name: string): string {
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  // A socket's address is cut after some hundred bytes, and would then lie in a folder further up.
  const shortPath = process.platform === 'linux' ? `/proc/self/fd/${openSync(folder, 'r')}` : folder
  return join(shortPath, 'instance.sock')
}

async function takeLock(folder: string, name: string): Promise<boolean> {
  switch (process.platform) {
    case 'linux':
      // An abstract socket. Any user of the machine may connect to it, so it is only a lock and nothing is read from it.
      return listen(
        createServer((socket) => socket.destroy()),
        `\0${name}`,
      )
    case 'darwin':
      return lockFile(join(folder, 'instance.lock'))
    default:
      return true // No two processes can open a pipe of one name, so the mailbox is the lock.
  }
}

function lockFile(path: string): boolean {
  const exclusiveLock = 0x20 // O_EXLOCK, which Node.js has no name for
  try {
    openSync(path, constants.O_CREAT | constants.O_RDWR | constants.O_NONBLOCK | exclusiveLock, 0o600)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EAGAIN') return false
    throw error
  }
}

function openMailbox(address: string, onLaterStart: (args: string[]) => void): Promise<boolean> {
  if (process.platform !== 'win32') rmSync(address, { force: true }) // left by a crash
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let letter = ''
    socket.setEncoding('utf8')
    socket.on('error', () => {})
    socket.on('data', (text: string) => {
      letter += text
      if (letter.length > MAX_LETTER_LENGTH) socket.destroy()
    })
    socket.on('end', () => {
      const args = readLetter(letter)
      if (!args) return socket.destroy()
      socket.end(RECEIVED)
      onLaterStart(args)
    })
  })
  return listen(server, address)
}

/** Null when the sender died while writing. */
function readLetter(letter: string): string[] | null {
  try {
    return JSON.parse(letter)
  } catch {
    return null
  }
}

/** Answers whether the address was free. */
function listen(server: Server, address: string): Promise<boolean> {
  return new Promise((resolve, reject) => {
    server.on('error', (error: NodeJS.ErrnoException) => (error.code === 'EADDRINUSE' ? resolve(false) : reject(error)))
    server.listen(address, () => resolve(true))
    server.unref()
  })
}

/** Answers whether the running instance confirmed that it has the arguments. */
function handOver(address: string, args: string[], giveUpAt: number): Promise<boolean> {
  return new Promise((resolve) => {
    let answer = ''
    const socket = connect(address, () => socket.end(JSON.stringify(args)))
    socket.setEncoding('utf8')
    socket.setTimeout(Math.max(1, giveUpAt - Date.now()), () => socket.destroy())
    socket.on('data', (text: string) => {
      answer += text
    })
    socket.on('error', () => {})
    socket.on('close', () => resolve(answer === RECEIVED))
  })
}
