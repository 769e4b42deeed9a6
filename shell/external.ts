import { spawn } from 'node:child_process'

/** A program that opens the browser may go on running as that browser. */
const HAND_OVER_MS = 3000

/** Opens a web address in the user's browser. Resolves once the system has taken it, rejects when it could not. */
export async function openExternal(address: string): Promise<void> {
  // Parsing also encodes what could be read as a further argument. Other schemes start programs or open files.
  const url = new URL(address)
  if (url.protocol !== 'https:' && url.protocol !== 'http:') throw new Error('Only web addresses open in the browser')

  const [program, ...args] = opener(url.href)
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { detached: true, stdio: 'ignore' })
    child.on('error', reject)
    child.on('exit', (code) => (code === 0 ? resolve() : reject(new Error('The system could not open the browser'))))
    child.unref()
    setTimeout(resolve, HAND_OVER_MS).unref()
  })
}

function opener(url: string): [string, ...string[]] {
  if (process.platform === 'win32') return ['rundll32', 'url.dll,FileProtocolHandler', url]
  return [process.platform === 'darwin' ? 'open' : 'xdg-open', url]
}
