// One running instance for each folder. A later start hands its arguments to the first one and ends.
import { createHash } from 'node:crypto'
import { chmodSync, mkdirSync, openSync, realpathSync, rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import Sqlite from 'better-sqlite3-multiple-ciphers'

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
  const mailbox = mailboxAddress(folder)

  // The other instance may be just about to open its mailbox, or about to end.
  for (const giveUpAt = Date.now() + PATIENCE_MS; Date.now() < giveUpAt; await sleep(50)) {
    if (takeLock(join(folder, 'instance.lock')) && (await openMailbox(mailbox, onLaterStart))) return true
    if (await handOver(mailbox, args, giveUpAt)) return false
  }
  throw new Error('Another instance is running, but does not answer. Is it open on another computer?')
}

/** Arguments are taken from whoever may enter the folder, or on Windows from the user who opened the pipe. */
function mailboxAddress(folder: string): string {
  if (process.platform === 'win32') {
    return `\\\\.\\pipe\\orvale-${createHash('sha256').update(folder).digest('hex').slice(0, 32)}`
  }
  // A socket's address is cut after some hundred bytes, and would then lie in a folder further up.
  const shortPath = process.platform === 'linux' ? `/proc/self/fd/${openSync(folder, 'r')}` : folder
  return join(shortPath, 'instance.sock')
}

/** Kept open until the process ends. */
const locks = new Map<string, Sqlite.Database>()

/**
 * SQLite can lock a file on every system, which Node.js can't; nothing is ever written to it. No other user may enter the
 * folder, so none can take the lock and keep its owner out.
 */
export function takeLock(path: string, patienceMs = 0): boolean {
  if (locks.has(path)) return true
  const file = new Sqlite(path, { timeout: patienceMs })
  try {
    file.exec('pragma journal_mode = memory; begin exclusive') // a journal on the disk would need room there
    locks.set(path, file)
    return true
  } catch (error) {
    file.close()
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return false
    throw error
  }
}

function openMailbox(address: string, onLaterStart: (args: string[]) => void): Promise<boolean> {
  if (process.platform !== 'win32') rmSync(address, { force: true }) // left by a crash
  const server = createServer((socket) => {
    let letter = ''
    socket.setEncoding('utf8')
    socket.on('error', () => {})
    socket.on('data', (text: string) => {
      letter += text
      if (letter.length > MAX_LETTER_LENGTH) return socket.destroy()
      if (!letter.endsWith('\n')) return // a pipe of Windows that the sender ends takes no answer any more
      const args = readLetter(letter)
      if (!args) return socket.destroy()
      socket.end(RECEIVED)
      onLaterStart(args)
    })
  })
  return listen(server, address)
}

/** Null when the sender says nothing sensible. */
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
    const socket = connect(address, () => socket.write(`${JSON.stringify(args)}\n`))
    socket.setEncoding('utf8')
    socket.setTimeout(Math.max(1, giveUpAt - Date.now()), () => socket.destroy())
    socket.on('data', (text: string) => {
      answer += text
    })
    socket.on('error', () => {})
    socket.on('close', () => resolve(answer === RECEIVED))
  })
}
