// Registers the program as the system's handler for links with its own scheme, such as "orvale://…". The registration
// applies only to the current user, and can be repeated.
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
  /** The program and its arguments. The system adds the link as the last argument. */
  command: string[]
}

/**
 * Registers the program for links with the scheme. Rejects if the system refuses the registration. Does nothing on
 * macOS, where the application's bundle declares the scheme.
 */
export async function registerLinkHandler(handler: LinkHandler): Promise<void> {
  if (process.platform === 'win32') await registerOnWindows(handler)
  else if (process.platform !== 'darwin') await registerOnLinux(handler)
}

async function registerOnLinux({ scheme, name, command }: LinkHandler): Promise<void> {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications')
  const entry = `${scheme}-links.desktop`
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${escapeDesktopValue(name)}`,
    `Exec=${escapeDesktopValue([...command.map(quoteExecArgument), '%u'].join(' '))}`,
    `MimeType=x-scheme-handler/${scheme};`,
    'NoDisplay=true',
    'Terminal=false',
  ]
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, entry), `${lines.join('\n')}\n`)
  await run('xdg-mime', ['default', entry, `x-scheme-handler/${scheme}`])
}

/**
 * Quotes an argument for the Exec line of a Linux `.desktop` file. Each "%" is doubled, because a single "%" begins a
 * placeholder.
 */
function quoteExecArgument(argument: string): string {
  return `"${argument.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`
}

/**
 * Escapes a text value for a Linux `.desktop` file. The Exec line needs this in addition to the quotes around its
 * arguments.
 */
function escapeDesktopValue(text: string): string {
  return text.replaceAll('\\', '\\\\').replaceAll('\n', '\\n')
}

async function registerOnWindows({ scheme, name, command }: LinkHandler): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const addRegistryValue = (subKey: string, value: string[], data: string) =>
    run('reg', ['add', key + subKey, ...value, '/t', 'REG_SZ', '/d', data, '/f'])
  await addRegistryValue('', ['/ve'], `URL:${name}`)
  await addRegistryValue('', ['/v', 'URL Protocol'], '')
  await addRegistryValue(
    '\\shell\\open\\command',
    ['/ve'],
    [...command, '%1'].map((argument) => `"${argument}"`).join(' '),
  )
}
