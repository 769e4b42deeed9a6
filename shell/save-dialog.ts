// Asks the user where to save a file, with the desktop's own dialog. That dialog can't be attached to our window.
import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { MessageBus } from 'dbus-next'

export interface SaveDialog {
  title: string
  /** Label of the button that confirms the choice. Some desktops ignore this label. */
  button: string
  /** The suggested path. */
  path: string
  filter: { name: string; extension: string }
}

/** Returns the chosen path, or null if the user cancels. Rejects if no dialog can be shown. */
export async function chooseSavePath(dialog: SaveDialog): Promise<string | null> {
  if (process.platform === 'win32') return showPowerShellDialog(dialog)
  if (process.platform === 'darwin') return showAppleScriptDialog(dialog)
  try {
    return await showPortalDialog(dialog)
  } catch {
    return showZenityDialog(dialog)
  }
}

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
type PortalResponse = [outcome: number, results: { uris?: { value: string[] } }]

async function showPortalDialog(dialog: SaveDialog): Promise<string | null> {
  const dbus = await import('dbus-next')
  const bus = dbus.sessionBus()
  const busError = new Promise<never>((_, reject) => bus.on('error', reject))
  const connected = new Promise<void>((resolve) => bus.on('connect', resolve))
  try {
    await Promise.race([busError, connected])
    const [outcome, results] = await Promise.race([busError, requestPortalDialog(dbus, bus, dialog)])
    if (outcome === CANCELLED) return null
    const fileUrl = results.uris?.value[0]
    if (!fileUrl) throw new Error('The desktop showed no save dialog')
    return fileURLToPath(fileUrl)
  } finally {
    bus.disconnect()
  }
}

async function requestPortalDialog(
  { Message, Variant }: typeof import('dbus-next'),
  bus: MessageBus,
  { title, button, path, filter }: SaveDialog,
): Promise<PortalResponse> {
  // The desktop's portal, a D-Bus service, responds with a signal from a request object. The path of this object is
  // known in advance. Listen to the object before calling the portal, or the signal could be missed.
  const busName = (bus as unknown as { name: string }).name
  const token = `orvale_${randomUUID().replaceAll('-', '')}`
  const requestPath = `${PORTAL_PATH}/request/${busName.slice(1).replaceAll('.', '_')}/${token}`
  const response = waitForResponse(bus, requestPath)
  await subscribeToSignals(Message, bus, requestPath)

  const options = {
    handle_token: new Variant('s', token),
    accept_label: new Variant('s', button),
    current_name: new Variant('s', basename(path)),
    current_folder: new Variant('ay', Buffer.from(`${dirname(path)}\0`)),
    filters: new Variant('a(sa(us))', [[filter.name, [[0, `*.${filter.extension}`]]]]),
  }
  await bus.call(
    new Message({
      destination: PORTAL,
      path: PORTAL_PATH,
      interface: 'org.freedesktop.portal.FileChooser',
      member: 'SaveFile',
      signature: 'ssa{sv}',
      body: ['', title, options],
    }),
  )
  return response
}

function waitForResponse(bus: MessageBus, requestPath: string): Promise<PortalResponse> {
  return new Promise((resolve) => {
    bus.on('message', ({ path, member, body }) => {
      if (path === requestPath && member === 'Response') resolve(body as unknown as PortalResponse)
    })
  })
}

/** Asks D-Bus to send us the signals of the object at `requestPath`. */
async function subscribeToSignals(
  Message: typeof import('dbus-next').Message,
  bus: MessageBus,
  requestPath: string,
): Promise<void> {
  await bus.call(
    new Message({
      destination: 'org.freedesktop.DBus',
      path: '/org/freedesktop/DBus',
      interface: 'org.freedesktop.DBus',
      member: 'AddMatch',
      signature: 's',
      body: [`type='signal',sender='${PORTAL}',path='${requestPath}'`],
    }),
  )
}

function showZenityDialog({ title, path, filter }: SaveDialog): Promise<string | null> {
  return runDialogProgram('zenity', [
    '--file-selection',
    '--save',
    '--confirm-overwrite',
    `--title=${title}`,
    `--filename=${path}`,
    `--file-filter=${filter.name} | *.${filter.extension}`,
  ])
}

function showAppleScriptDialog({ title, path }: SaveDialog): Promise<string | null> {
  const script = `on run {question, folderPath, fileName}
    POSIX path of (choose file name with prompt question default location (POSIX file folderPath) default name fileName)
  end run`
  return runDialogProgram('osascript', ['-e', script, title, dirname(path), basename(path)])
}

/**
 * Shows the save dialog with PowerShell. Windows opens the dialogs of background programs behind our window, so the
 * dialog gets a parent form that is always on top.
 */
function showPowerShellDialog({ title, path, filter }: SaveDialog): Promise<string | null> {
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
  return runDialogProgram('powershell', ['-NoProfile', '-STA', '-Command', script], {
    DIALOG_TITLE: title,
    DIALOG_FOLDER: dirname(path),
    DIALOG_NAME: basename(path),
    DIALOG_FILTER: `${filter.name}|*.${filter.extension}`,
  })
}

/** Runs a program that shows a save dialog. It must print the chosen path, and exit with 1 if the user cancels. */
function runDialogProgram(program: string, args: string[], env: Record<string, string> = {}): Promise<string | null> {
  return new Promise((resolve, reject) => {
    execFile(program, args, { env: { ...process.env, ...env } }, (error, output) => {
      const wasCancelled = error?.code === 1
      if (!error) resolve(output.replace(/\r?\n$/, ''))
      else if (wasCancelled) resolve(null)
      else reject(new Error(`No save dialog could be shown. Is ${program} installed?`))
    })
  })
}
