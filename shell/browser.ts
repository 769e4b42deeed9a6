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

/** The pages need features that came with this major version, such as `Uint8Array.fromBase64`. */
export const MIN_BROWSER_VERSION = 140

export function findBrowser(env = process.env): string {
  if (env.ORVALE_BROWSER) return env.ORVALE_BROWSER
  const found = getPossibleBrowserPaths(env).find((path) => hasAccess(path, constants.X_OK))
  if (!found) {
    throw new Error('No browser of the Chromium family was found. Install one, or set ORVALE_BROWSER to its full path.')
  }
  return found
}

function getPossibleBrowserPaths(env: NodeJS.ProcessEnv): string[] {
  if (process.platform === 'darwin') return MAC_NAMES.map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`)
  if (process.platform === 'win32') {
    const { LOCALAPPDATA = '', PROGRAMFILES = '', 'PROGRAMFILES(X86)': PROGRAMFILES_X86 = '' } = env
    return getPathsInFolders([LOCALAPPDATA, PROGRAMFILES, PROGRAMFILES_X86], WINDOWS_PATHS)
  }
  return getPathsInFolders((env.PATH ?? '').split(delimiter), LINUX_NAMES)
}

/**
 * Combines every name with every folder. The names are in order of preference, so all paths with the first name come
 * first.
 */
function getPathsInFolders(folders: string[], names: string[]): string[] {
  const knownFolders = folders.filter((folder) => folder !== '')
  return names.flatMap((name) => knownFolders.map((folder) => join(folder, name)))
}

function hasAccess(path: string, mode: number): boolean {
  try {
    accessSync(path, mode)
    return true
  } catch {
    return false
  }
}

/** Prepares the browser's profile folder before each start. Writes the browser's settings only into a new profile. */
export function prepareProfile(dir: string): void {
  removeProfileLockOfOtherMachine(dir)
  blockSensitiveFiles(dir)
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
 * Keeps the browser from writing parts of the journal to the disk, where anyone could read them. No setting of the
 * browser prevents this. Instead, we put an empty file where the browser would create a folder, and an empty folder
 * where it would create a file:
 *
 * - `Sessions` and `Sessions_Encrypted`: the contents of text fields, saved to restore the windows.
 * - `blob_storage`: blobs of the pages, such as decrypted images, when they take up much memory.
 * - `Crashes/new`: parts of the memory of a page that crashed.
 * - `Favicons`: the URLs of the pages that showed an icon, including search terms.
 * - `Login Data`: the journal's password, which the browser offers to save if an administrator's policy says so.
 */
function blockSensitiveFiles(dir: string): void {
  const profile = join(dir, 'Default')
  blockFolder(join(profile, 'Sessions'))
  blockFolder(join(profile, 'Sessions_Encrypted')) // encrypted with a key that is the same on every computer
  blockFolder(join(profile, 'blob_storage'))
  blockFolder(join(getCrashFolder(dir), 'new'))
  blockFile(join(profile, 'Favicons'))
  blockFile(join(profile, 'Login Data'))
}

/** Keeps the browser from creating this folder, by putting an empty file in its place. */
function blockFolder(path: string): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  rmSync(path, { recursive: true, force: true })
  writeFileSync(path, '')
}

/** Keeps the browser from creating this file, by putting an empty folder in its place. */
function blockFile(path: string): void {
  rmSync(path, { recursive: true, force: true })
  mkdirSync(path)
}

const getCrashFolder = (dir: string) => join(dir, 'Crashes')

/**
 * Removes the browser's profile lock if it names another machine. The lock stays behind after a crash. If this machine
 * was renamed since then, the browser would believe that another machine is using the profile, and refuse to start.
 */
function removeProfileLockOfOtherMachine(dir: string): void {
  const lock = join(dir, 'SingletonLock')
  try {
    const owner = readlinkSync(lock)
    const isFromThisMachine = owner.startsWith(`${hostname()}-`)
    if (!isFromThisMachine) rmSync(lock)
  } catch {
    // There is no lock.
  }
}

export function getBrowserArguments(
  userDataDir: string,
  name: string,
  size: { width: number; height: number },
): string[] {
  return [
    `--user-data-dir=${userDataDir}`,
    '--profile-directory=Default', // the user's own browser settings may name another profile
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
    // Don't open the system's key ring. The browser would protect saved passwords with it, but this profile has none.
    '--password-store=basic',
    '--use-mock-keychain',
    // Keep the page's timers running at full speed while the window is hidden. One of them renews the session.
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    // Disable `LocalNetworkAccessChecks`, which asks the user whether a page may connect to this machine. In private
    // windows, and in the browser versions 142 to 146, this permission can't be granted in advance.
    '--disable-features=Translate,MediaRouter,CalculateNativeWinOcclusion,LocalNetworkAccessChecks',
    // As root, the browser only starts without its sandbox. `--test-type` hides the warning about the missing sandbox.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ]
}

/**
 * Returns environment variables that put the browser's temporary folder into memory, if the system has a writable
 * folder there. The browser writes images from its pages to a temporary file and deletes the file at once. But deleted
 * files can be recovered from a disk, and these images can be decrypted images of the journal.
 */
const getTemporaryFolderEnv = () => (hasAccess('/dev/shm', constants.W_OK) ? { TMPDIR: '/dev/shm' } : {})

/** Starts the browser with a pipe for the DevTools protocol: it reads from file descriptor 3 and writes to 4. */
export function startBrowser(path: string, args: string[], userDataDir: string): ChildProcess {
  return spawn(path, args, {
    // The browser's output is ignored. A pipe that nobody reads would fill up and block the browser.
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // Ctrl+C in a terminal ends the whole process group of the main process. The browser gets a group of its own,
    // because its pages may still have something to save.
    detached: true,
    env: { ...process.env, ...getTemporaryFolderEnv(), BREAKPAD_DUMP_LOCATION: getCrashFolder(userDataDir) },
  })
}

/** Starts a second browser process with the same profile. It tells the running browser to open a window, and exits. */
export function openWindowInRunningBrowser(path: string, args: string[]): ChildProcess {
  return spawn(path, args, { stdio: 'ignore' })
}
