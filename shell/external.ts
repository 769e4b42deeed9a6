import { spawn } from 'node:child_process'

/**
 * If the program that opens the browser is still running after this many milliseconds, the page counts as opened. That
 * program doesn't always exit, because it can itself become the browser.
 */
const OPEN_TIMEOUT_MS = 3000

/** Opens a web page in the user's default browser. Rejects if the system can't open it. */
export async function openExternal(address: string): Promise<void> {
  // Parsing the URL encodes spaces and quotes, which could otherwise split the URL into several arguments. Only web
  // addresses are allowed, because other schemes can start programs or open files.
  const { protocol, href } = new URL(address)
  if (protocol !== 'https:' && protocol !== 'http:') throw new Error('Only web addresses open in the browser')

  const [program, ...args] = getOpenCommand(href)
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { detached: true, stdio: 'ignore' })
    child.on('error', reject)
    child.on('exit', (code) => (code === 0 ? resolve() : reject(new Error('The system could not open the browser'))))
    child.unref()
    setTimeout(resolve, OPEN_TIMEOUT_MS).unref()
  })
}

/** Returns the program that opens a URL in the default browser, with its arguments. */
function getOpenCommand(url: string): [string, ...string[]] {
  if (process.platform === 'win32') return ['rundll32', 'url.dll,FileProtocolHandler', url]
  return [process.platform === 'darwin' ? 'open' : 'xdg-open', url]
}
