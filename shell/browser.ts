import { type ChildProcess, spawn } from 'node:child_process'
import { accessSync, constants, existsSync, mkdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import LINUX_NAMES from './browsers-on-linux.json' with { type: 'json' }

const MAC_NAMES = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser']
const WINDOWS_PATHS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
]

/** The pages use what came with this version, `Uint8Array.fromBase64` among it. */
export const OLDEST_BROWSER = 140

export function findBrowser(env = process.env): string {
  if (env.ORVALE_BROWSER) return env.ORVALE_BROWSER
  const found = candidates(env).find((path) => allows(path, constants.X_OK))
  if (!found) {
    throw new Error('No browser of the Chromium family was found. Install one, or set ORVALE_BROWSER to its full path.')
  }
  return found
}

function candidates(env: NodeJS.ProcessEnv): string[] {
  if (process.platform === 'darwin') return MAC_NAMES.map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`)
  const [folders, names] =
    process.platform === 'win32'
      ? [[env.LOCALAPPDATA, env.PROGRAMFILES, env['PROGRAMFILES(X86)']], WINDOWS_PATHS]
      : [(env.PATH ?? '').split(delimiter), LINUX_NAMES]
  return names.flatMap((name) => folders.flatMap((folder) => (folder ? join(folder, name) : [])))
}

function allows(path: string, use: number): boolean {
  try {
    accessSync(path, use)
    return true
  } catch {
    return false
  }
}

/** Gives a new profile its settings; an existing one keeps its own. */
export function prepareProfile(dir: string): void {
  removeForeignLock(dir)
  forbidTraces(dir)
  const file = join(dir, 'Default', 'Preferences')
  if (existsSync(file)) return
  writeFileSync(
    file,
    JSON.stringify({
      browser: { enable_spellchecking: false },
      credentials_enable_service: false,
      profile: { password_manager_enabled: false, password_manager_leak_detection: false },
      autofill: { profile_enabled: false, credit_card_enabled: false },
      translate: { enabled: false },
      history: { saving_disabled: true },
    }),
  )
}

/**
 * To restore its windows, the browser notes what stands in the fields of each page; of a page that crashed it keeps parts
 * of the memory; what pages hold as blobs, decrypted pictures among it, it moves to the disk when there is much; and beside
 * each icon it keeps the addresses that showed it, with what was looked for. Where an administrator wants it to, it also
 * offers to keep the journal's password. Anyone could read all that. No setting prevents it, but a file in the place of a
 * folder does, and a folder in the place of a file.
 */
function forbidTraces(dir: string): void {
  const folders = [
    join(dir, 'Default', 'Sessions'),
    join(dir, 'Default', 'Sessions_Encrypted'), // with a key that is the same everywhere
    join(dir, 'Default', 'blob_storage'),
    join(crashFolder(dir), 'new'),
  ]
  for (const folder of folders) {
    mkdirSync(dirname(folder), { recursive: true, mode: 0o700 })
    rmSync(folder, { recursive: true, force: true })
    writeFileSync(folder, '')
  }
  for (const name of ['Favicons', 'Login Data']) {
    const file = join(dir, 'Default', name)
    rmSync(file, { recursive: true, force: true })
    mkdirSync(file)
  }
}

const crashFolder = (dir: string) => join(dir, 'Crashes')

/** After a crash and a change of the machine's name the browser would take its own old lock for another machine's. */
function removeForeignLock(dir: string): void {
  const lock = join(dir, 'SingletonLock')
  try {
    if (!readlinkSync(lock).startsWith(`${hostname()}-`)) rmSync(lock)
  } catch {
    // There is none.
  }
}

export function browserArguments(userDataDir: string, name: string, size: { width: number; height: number }): string[] {
  return [
    `--user-data-dir=${userDataDir}`,
    '--profile-directory=Default', // somebody's own settings of the browser may name another
    `--class=${name}`,
    `--window-size=${size.width},${size.height}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--noerrdialogs',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-quic',
    '--disable-extensions',
    // The profile holds no passwords, so it needs no key ring to lock them up.
    '--password-store=basic',
    '--use-mock-keychain',
    // Timers of the page, its session refresh among them, keep their rate while the window is hidden.
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    // The last one asks whether a page may reach this machine. In private windows and some versions no answer can be prepared.
    '--disable-features=Translate,MediaRouter,CalculateNativeWinOcclusion,LocalNetworkAccessChecks',
    // The browser refuses to start as root otherwise; --test-type keeps its warning bar away in that one case.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ]
}

/**
 * There the browser puts away pictures that a page has shown, decrypted ones among them, in a file without a name. What is
 * removed can still be read from a disk, so it gets a folder in memory, where the system has one for everybody.
 */
const temporaryFolder = () => (allows('/dev/shm', constants.W_OK) ? { TMPDIR: '/dev/shm' } : {})

/** Starts the browser to be driven over the pipe: file descriptors 3 (to it) and 4 (from it). */
export function startBrowser(path: string, args: string[], userDataDir: string): ChildProcess {
  // An unread output pipe would block the browser in the end.
  // In a group of its own: Ctrl-C in a terminal reaches the whole group, and the pages may still have something to save.
  return spawn(path, args, {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    detached: true,
    env: { ...process.env, ...temporaryFolder(), BREAKPAD_DUMP_LOCATION: crashFolder(userDataDir) },
  })
}

/** Starts it a second time on the same profile, which makes the running one open a window. */
export function askRunningBrowser(path: string, args: string[]): ChildProcess {
  return spawn(path, args, { stdio: 'ignore' })
}
