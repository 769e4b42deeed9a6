// Makes the program the system's handler for links of its own scheme, such as "orvale://…". All of it is set for this
// user alone, and setting it again changes nothing.
import { execFile } from 'node:child_process'
import { mkdir, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

const run = promisify(execFile)

export interface LinkHandler {
  scheme: string
  /** The name under which the system shows the program. */
  name: string
  /** Program and arguments that start it; the link follows as a last one. */
  command: string[]
}

/** Rejects when the system refuses. On macOS the scheme stands in the application's bundle and there is nothing to do. */
export async function registerLinkHandler(handler: LinkHandler): Promise<void> {
  if (process.platform === 'win32') await registerInWindows(handler)
  else if (process.platform !== 'darwin') await registerInDesktop(handler)
}

async function registerInDesktop({ scheme, name, command }: LinkHandler): Promise<void> {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications')
  const entry = `${scheme}-links.desktop`
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${escapeText(name)}`,
    `Exec=${escapeText([...command.map(quoteForDesktop), '%u'].join(' '))}`,
    `MimeType=x-scheme-handler/${scheme};`,
    'NoDisplay=true',
    'Terminal=false',
  ]
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, entry), `${lines.join('\n')}\n`)
  await run('xdg-mime', ['default', entry, `x-scheme-handler/${scheme}`])
}

/** One argument of an Exec line, where "%" begins a field. */
function quoteForDesktop(argument: string): string {
  return `"${argument.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`
}

/** Any text value of a desktop entry; on Exec lines this comes on top of the quoting. */
function escapeText(text: string): string {
  return text.replaceAll('\\', '\\\\').replaceAll('\n', '\\n')
}

async function registerInWindows({ scheme, name, command }: LinkHandler): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const set = (subKey: string, value: string[], data: string) =>
    run('reg', ['add', key + subKey, ...value, '/t', 'REG_SZ', '/d', data, '/f'])
  await set('', ['/ve'], `URL:${name}`)
  await set('', ['/v', 'URL Protocol'], '')
  await set('\\shell\\open\\command', ['/ve'], [...command, '%1'].map((argument) => `"${argument}"`).join(' '))
}
