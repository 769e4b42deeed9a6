// Asks where to save a file, with the desktop's own dialog. It can't be attached to a window of ours.
import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export interface SaveDialog {
  title: string
  /** Label of the button that accepts; some desktops keep their own. */
  button: string
  /** The path that is proposed. */
  path: string
  filter: { name: string; extension: string }
}

/** Answers the chosen path, or null when the user cancelled. Rejects when no dialog could be shown. */
export async function chooseSavePath(dialog: SaveDialog): Promise<string | null> {
  if (process.platform === 'win32') return askPowerShell(dialog)
  if (process.platform === 'darwin') return askAppleScript(dialog)
  try {
    return await askPortal(dialog)
  } catch {
    return askZenity(dialog)
  }
}

/** Where the user's downloads go. */
export async function getDownloadsFolder(): Promise<string> {
  if (process.platform === 'linux') {
    const settings = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'user-dirs.dirs')
    const folder = /^XDG_DOWNLOAD_DIR="(.+)"/m.exec(await readFile(settings, 'utf8').catch(() => ''))?.[1]
    if (folder) return folder.replace(/^\$HOME/, homedir())
  }
  return join(homedir(), 'Downloads')
}

const PORTAL = 'org.freedesktop.portal.Desktop'
const PORTAL_PATH = '/org/freedesktop/portal/desktop'
const CANCELLED = 1
type PortalAnswer = [outcome: number, results: { uris?: { value: string[] } }]

async function askPortal({ title, button, path, filter }: SaveDialog): Promise<string | null> {
  const { Message, Variant, sessionBus } = await import('dbus-next')
  const bus = sessionBus()
  const failed = new Promise<never>((_, reject) => bus.on('error', reject))
  const call = (destination: string, path: string, iface: string, member: string, signature: string, body: unknown[]) =>
    Promise.race([failed, bus.call(new Message({ destination, path, interface: iface, member, signature, body }))])
  try {
    await Promise.race([failed, new Promise<void>((resolve) => bus.on('connect', resolve))])

    // The answer is a signal of an object whose path is known beforehand, so it can't be missed.
    const ownName = (bus as unknown as { name: string }).name
    const token = `orvale_${randomUUID().replaceAll('-', '')}`
    const request = `${PORTAL_PATH}/request/${ownName.slice(1).replaceAll('.', '_')}/${token}`
    const answered = new Promise<PortalAnswer>((resolve) => {
      bus.on('message', ({ path, member, body }) => {
        if (path === request && member === 'Response') resolve(body as unknown as PortalAnswer)
      })
    })
    const signals = `type='signal',sender='${PORTAL}',path='${request}'`
    await call('org.freedesktop.DBus', '/org/freedesktop/DBus', 'org.freedesktop.DBus', 'AddMatch', 's', [signals])
    const options = {
      handle_token: new Variant('s', token),
      accept_label: new Variant('s', button),
      current_name: new Variant('s', basename(path)),
      current_folder: new Variant('ay', Buffer.from(`${dirname(path)}\0`)),
      filters: new Variant('a(sa(us))', [[filter.name, [[0, `*.${filter.extension}`]]]]),
    }
    await call(PORTAL, PORTAL_PATH, 'org.freedesktop.portal.FileChooser', 'SaveFile', 'ssa{sv}', ['', title, options])

    const [outcome, results] = await Promise.race([failed, answered])
    if (outcome === CANCELLED) return null
    const address = results.uris?.value[0]
    if (!address) throw new Error('The desktop showed no save dialog')
    return fileURLToPath(address)
  } finally {
    bus.disconnect()
  }
}

function askZenity({ title, path, filter }: SaveDialog): Promise<string | null> {
  return askProgram('zenity', [
    '--file-selection',
    '--save',
    '--confirm-overwrite',
    `--title=${title}`,
    `--filename=${path}`,
    `--file-filter=${filter.name} | *.${filter.extension}`,
  ])
}

function askAppleScript({ title, path }: SaveDialog): Promise<string | null> {
  const script = `on run {question, folderPath, fileName}
    POSIX path of (choose file name with prompt question default location (POSIX file folderPath) default name fileName)
  end run`
  return askProgram('osascript', ['-e', script, title, dirname(path), basename(path)])
}

/** Windows puts what a program in the background opens behind the window, which may fill the screen. */
function askPowerShell({ title, path, filter }: SaveDialog): Promise<string | null> {
  const script = `
    Add-Type -AssemblyName System.Windows.Forms
    [Console]::OutputEncoding = [Text.Encoding]::UTF8
    $dialog = New-Object Windows.Forms.SaveFileDialog
    $dialog.Title = $env:DIALOG_TITLE
    $dialog.InitialDirectory = $env:DIALOG_FOLDER
    $dialog.FileName = $env:DIALOG_NAME
    $dialog.Filter = $env:DIALOG_FILTER
    $above = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
    if ($dialog.ShowDialog($above) -ne 'OK') { exit 1 }
    [Console]::WriteLine($dialog.FileName)`
  return askProgram('powershell', ['-NoProfile', '-STA', '-Command', script], {
    DIALOG_TITLE: title,
    DIALOG_FOLDER: dirname(path),
    DIALOG_NAME: basename(path),
    DIALOG_FILTER: `${filter.name}|*.${filter.extension}`,
  })
}

/** All these programs print the path, and end with 1 when the user cancels. */
function askProgram(program: string, args: string[], env: Record<string, string> = {}): Promise<string | null> {
  return new Promise((resolve, reject) => {
    execFile(program, args, { env: { ...process.env, ...env } }, (error, output) => {
      if (!error) resolve(output.replace(/\r?\n$/, ''))
      else if (error.code === 1) resolve(null)
      else reject(new Error(`No save dialog could be shown. Is ${program} installed?`))
    })
  })
}
