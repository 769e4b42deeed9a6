// Makes sure that only one instance of the program runs per folder. A later start sends its arguments to the running
// instance.
import { createHash } from 'node:crypto'
import { chmodSync, mkdirSync, openSync, realpathSync, rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import Sqlite from 'better-sqlite3-multiple-ciphers'

const TIMEOUT_MS = 5000
const MAX_MESSAGE_LENGTH = 100_000
const RECEIVED = 'received'

/**
 * Returns true if this process is the only instance. Returns false if another instance is running and has received the
 * arguments; this process should then exit. The operating system releases the lock when a process ends, so a crash
 * never blocks the next start.
 */
export async function lockInstance(
  path: string,
  args: string[],
  onLaterStart: (args: string[]) => void,
): Promise<boolean> {
  mkdirSync(path, { recursive: true, mode: 0o700 })
  chmodSync(path, 0o700)
  const folder = realpathSync(path) // all paths that lead to the same folder must share one lock
  const socketPath = instanceSocketPath(folder)

  // Try repeatedly: the other instance may not have opened its socket yet, or may be about to exit.
  for (const deadline = Date.now() + TIMEOUT_MS; Date.now() < deadline; await sleep(50)) {
    const hasLock = takeLock(join(folder, 'instance.lock'))
    const isOnlyInstance = hasLock && (await listenForLaterStarts(socketPath, onLaterStart))
    if (isOnlyInstance) return true
    const wasReceivedByOther = await sendArguments(socketPath, args, deadline)
    if (wasReceivedByOther) return false
  }
  throw new Error('Another instance is running, but does not answer. Is it open on another computer?')
}

/**
 * Returns the path of the socket on which the running instance receives arguments. Only users who may enter the folder
 * can connect to it. On Windows it is a named pipe, to which only the user who created it can write.
 */
function instanceSocketPath(folder: string): string {
  if (process.platform === 'win32') {
    const folderHash = createHash('sha256').update(folder).digest('hex').slice(0, 32)
    return `\\\\.\\pipe\\orvale-${folderHash}`
  }
  return join(process.platform === 'linux' ? openShortPath(folder) : folder, 'instance.sock')
}

/**
 * Returns a short path for a folder, which is valid until this process ends. The system cuts off a socket path after
 * about 100 characters, and would then create the socket in a parent folder.
 */
function openShortPath(folder: string): string {
  const fileDescriptor = openSync(folder, 'r') // never closed, because the path needs it
  return `/proc/self/fd/${fileDescriptor}`
}

/** The locked files by path. They stay open until the process ends, because closing a file releases its lock. */
const lockedFiles = new Map<string, Sqlite.Database>()

/**
 * Locks a file until this process ends. Returns false if another process still holds the lock after `timeoutMs`. The
 * file must be in a folder that no other user can enter, or another user could lock it and keep the program from
 * starting. SQLite does the locking, because Node.js can't lock files. Nothing is ever written to the file.
 */
export function takeLock(path: string, timeoutMs = 0): boolean {
  if (lockedFiles.has(path)) return true
  const file = new Sqlite(path, { timeout: timeoutMs })
  try {
    file.exec('pragma journal_mode = memory; begin exclusive') // SQLite's own journal file would need free disk space
    lockedFiles.set(path, file)
    return true
  } catch (error) {
    file.close()
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return false
    throw error
  }
}

function listenForLaterStarts(socketPath: string, onLaterStart: (args: string[]) => void): Promise<boolean> {
  if (process.platform !== 'win32') rmSync(socketPath, { force: true }) // a crash leaves the old socket file behind
  const server = createServer((socket) => {
    let message = ''
    socket.setEncoding('utf8')
    socket.on('error', () => {})
    socket.on('data', (text: string) => {
      message += text
      if (message.length > MAX_MESSAGE_LENGTH) return socket.destroy()
      // A line break marks the end of the message. The sender can't mark the end by closing its side of the connection,
      // because a Windows pipe couldn't carry our reply after that.
      if (!message.endsWith('\n')) return
      const args = parseArguments(message)
      if (!args) return socket.destroy()
      socket.end(RECEIVED)
      onLaterStart(args)
    })
  })
  return tryToListen(server, socketPath)
}

function parseArguments(message: string): string[] | null {
  try {
    const args: unknown = JSON.parse(message)
    return Array.isArray(args) && args.every((argument) => typeof argument === 'string') ? args : null
  } catch {
    return null
  }
}

/** Returns false if another process already listens on the socket. */
function tryToListen(server: Server, socketPath: string): Promise<boolean> {
  return new Promise((resolve, reject) => {
    server.on('error', (error: NodeJS.ErrnoException) => (error.code === 'EADDRINUSE' ? resolve(false) : reject(error)))
    server.listen(socketPath, () => resolve(true))
    server.unref()
  })
}

/** Sends the arguments to the running instance. Returns whether it has confirmed them in time. */
function sendArguments(socketPath: string, args: string[], deadline: number): Promise<boolean> {
  return new Promise((resolve) => {
    let reply = ''
    const socket = connect(socketPath, () => socket.write(`${JSON.stringify(args)}\n`))
    socket.setEncoding('utf8')
    socket.setTimeout(Math.max(1, deadline - Date.now()), () => socket.destroy())
    socket.on('data', (text: string) => {
      reply += text
    })
    socket.on('error', () => {})
    socket.on('close', () => resolve(reply === RECEIVED))
  })
}
