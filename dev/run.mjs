// The commands of `./orvale`. Each command first installs and builds what is missing. This file is JavaScript and not
// TypeScript, because it must run before any package is installed.

import { fork, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  statfsSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { basename, delimiter, dirname, join, resolve } from 'node:path'

const SOURCE_FOLDERS = [
  'backend',
  'bridge',
  'config',
  'db',
  'dev',
  'main',
  'services',
  'shared',
  'shell',
  'window',
  'workers',
]

/** Bytes of free disk space that the first start needs, mostly for the local backend's database. */
const REQUIRED_DISK_SPACE = 200e6

const commands = { start, test, dev }
const command = commands[process.argv[2]]
if (!command) exitWithError('Usage: ./orvale start | ./orvale test | ./orvale dev')
requireNode()
await command()

async function start() {
  requireUsableHome()
  installAndBuild()
  await openProgram({ ORVALE_USE_BUILT_RENDERER: '1' })
}

/** Opens the program with a page that reloads when its source changes. */
async function dev() {
  requireUsableHome()
  installAndBuild()
  const { createServer } = await import('vite')
  const page = await createServer()
  process.removeAllListeners('SIGTERM') // Vite's listener would end this process while the program is still saving
  await page.listen()
  await openProgram({ ORVALE_USE_BUILT_RENDERER: '0' })
  await page.close()
}

function installAndBuild() {
  const hasPackages = arePackagesInstalled() && canLoadDatabase()
  // First check what the user may have to install by hand, because installing the packages takes long.
  if (!hasPackages) requireNpm()
  installBrowserIfMissing()
  if (!hasPackages) installPackages()
  buildIfChanged()
}

async function openProgram(extraEnv) {
  const backend = await startServices()
  const app = spawn(process.execPath, ['dist/node/main/index.js', ...process.argv.slice(3)], {
    stdio: 'inherit',
    env: {
      ...process.env,
      ORVALE_DEVELOPMENT: '1',
      ...extraEnv,
      ORVALE_LOCAL_SUPABASE_KEY: backend.publishableKey,
    },
  })
  // On Windows, Ctrl+C reaches the program directly, and `kill` would end the program before it has saved.
  const forwardSignal = process.platform === 'win32' ? () => {} : (signal) => app.kill(signal)
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, forwardSignal)
  // End the program when this process ends, because the local services end then, too. Another program could take their
  // ports and receive the journal.
  process.on('exit', () => app.kill())
  const [exitCode, signal] = await once(app, 'exit')
  backend.stop()
  process.exitCode = signal ? 1 : exitCode
}

async function test() {
  await requireFreePort()
  installAndBuild()
  runOrExit('npm', ['run', '--silent', 'check'])
  runOrExit('npm', ['run', '--silent', 'types'])
  runOrExit('npm', ['run', '--silent', 'unit'])
  runOrExit('npm', ['run', '--silent', 'journeys'])
}

function requireNode() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  // Vite supports only these versions.
  const isSupported = major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19)
  if (isSupported) return
  exitWithError(`Orvale needs Node.js 20.19, or 22.12 or newer; this is ${process.versions.node}.`)
}

/** Exits if Orvale is running. The tests would use its local services, and simulate failures there. */
async function requireFreePort() {
  const response = await fetch('http://127.0.0.1:54321').catch(() => null)
  if (!response) return
  const user = response.headers.get('x-orvale-local-service')
  const portUser = user ? `Orvale is open for ${decodeURIComponent(user)}` : 'Another program uses port 54321'
  exitWithError(`${portUser}, and the tests need its place. Quit it, then run this again.`)
}

/**
 * Exits if the journal and the backend's data can't be stored in the home folder. A full disk or missing permissions
 * would cause less clear errors later.
 */
function requireUsableHome() {
  const home = homedir()
  const backend = join(home, '.local', 'share', 'orvale-local-backend')
  const isSudo = process.env.SUDO_USER && process.getuid?.() === 0 // false for "sudo -u ada"
  const belongsToRoot = statSync(backend, { throwIfNoEntry: false })?.uid === 0
  if (isSudo && !belongsToRoot) {
    exitWithError('Run this without sudo: your journal lies in the home folder of whoever starts Orvale.')
  }
  try {
    mkdirSync(dirname(backend), { recursive: true })
    accessSync(dirname(backend), constants.W_OK)
  } catch {
    exitWithError(`Orvale keeps your journal in your home folder, and can't write there: ${home}`)
  }
  const { bavail: freeBlocks, bsize: blockSize } = statfsSync(home)
  if (!existsSync(backend) && freeBlocks * blockSize < REQUIRED_DISK_SPACE) {
    exitWithError(`Orvale needs 200 MB of room in your home folder: ${home}`)
  }
}

/** Installs the packages that the lock file names. Some of them must be compiled, which takes a minute or two. */
function installPackages() {
  console.log('Installing packages. The first time, this takes a few minutes.')
  const compilerEnv = findProgram('ccache') ? { CC: 'ccache gcc', CXX: 'ccache g++' } : {}
  // Hide npm's warnings about packages that ask for a newer Node.js than they need.
  const quietOptions = ['--no-fund', '--no-audit', '--loglevel=error', '--engine-strict=false']
  // The user's own npm settings may exclude development packages or install scripts. Building Orvale needs both.
  const completeInstallOptions = ['--include=dev', '--include=optional', '--ignore-scripts=false']
  const env = { ...compilerEnv, ...getNodeHeadersEnv() }
  const hasSucceeded = tryToRun('npm', ['ci', ...quietOptions, ...completeInstallOptions], env)
  // Some versions of npm report success even if there is no network, so check the result.
  if (hasSucceeded && arePackagesInstalled()) return
  const compilers = process.platform === 'win32' ? [] : ['python3', 'make', 'g++']
  const missingCompilers = compilers.filter((name) => !findProgram(name))
  if (missingCompilers.length === 0) {
    exitWithError('Not all packages could be installed. Is this machine online? Then run this again.')
  }
  exitWithError(`Not all packages could be installed. Some may have to be compiled, and this machine lacks ${missingCompilers.join(', ')}.
Install that (on Debian and its relatives: sudo apt install python3 build-essential), then run this again.`)
}

/** Exits if npm is missing or too old. Older versions, such as Debian's 9.2, can't read the lock file. */
function requireNpm() {
  const { stdout } = spawnSync('npm', ['--version'], { encoding: 'utf8', shell: process.platform === 'win32' })
  if (!stdout) exitWithError("Orvale needs npm, which isn't installed. It comes with Node.js from https://nodejs.org.")
  if (Number.parseInt(stdout, 10) >= 10) return
  exitWithError(`Orvale needs npm 10 or newer; this is ${stdout.trim()}. "sudo npm install -g npm@10" brings it.`)
}

/**
 * Returns the environment variable that makes npm compile packages with the header files of the installed Node.js. If
 * there are no such files, npm downloads them.
 */
function getNodeHeadersEnv() {
  const nodeFolder = dirname(dirname(process.execPath))
  const hasHeaders = existsSync(join(nodeFolder, 'include', 'node', 'node.h'))
  return hasHeaders ? { npm_config_nodedir: nodeFolder } : {}
}

function arePackagesInstalled() {
  const installedPackagesFile = join('node_modules', '.package-lock.json') // npm writes this file last
  if (!existsSync(installedPackagesFile)) return false
  const readPackages = (file) => JSON.parse(readFileSync(file, 'utf8')).packages
  const installed = readPackages(installedPackagesFile)
  // If `node_modules` was copied, this file may list packages that are missing, so also look for their folders.
  const isInstalled = (path, version) => installed[path]?.version === version && existsSync(path)
  return Object.entries(readPackages('package-lock.json')).every(([path, { version, optional }]) => {
    const isOrvaleItself = path === ''
    return isOrvaleItself || optional || isInstalled(path, version)
  })
}

/** The database package only works with the version of Node.js for which it was compiled. */
function canLoadDatabase() {
  const database = resolve('node_modules/better-sqlite3-multiple-ciphers/build/Release/better_sqlite3.node')
  try {
    process.dlopen({ exports: {} }, database)
    return true
  } catch {
    return false
  }
}

/** Orvale's window needs a browser of the Chromium family. Exits if there is none and this script can't install one. */
function installBrowserIfMissing() {
  const chosenBrowser = process.env.ORVALE_BROWSER
  if (chosenBrowser) {
    if (!existsSync(chosenBrowser)) exitWithError(`ORVALE_BROWSER names a browser that isn't there: ${chosenBrowser}`)
    return
  }
  if (process.platform !== 'linux') return
  const browsers = JSON.parse(readFileSync('shell/browsers-on-linux.json', 'utf8'))
  const installedBrowsers = browsers.map(findProgram).filter(Boolean)
  if (installedBrowsers.some((path) => !isSnap(path))) return
  const browserAdvice = 'Orvale needs Chromium, Chrome, Edge or Brave. Install one, or name it in ORVALE_BROWSER.'
  if (installedBrowsers.length > 0) {
    exitWithError(`${browserAdvice}\nThe Chromium that is here is a snap, which can't open Orvale's folder.`)
  }
  const canInstall = process.getuid?.() === 0 && findProgram('apt-get')
  if (!canInstall) exitWithError(browserAdvice)
  console.log('Installing Chromium.')
  const env = { DEBIAN_FRONTEND: 'noninteractive' }
  runOrExit('apt-get', ['update', '-qq'], env)
  runOrExit('apt-get', ['install', '-y', '-qq', 'chromium'], env)
}

/** Returns whether a program is a snap or a script that starts one, such as Ubuntu's Chromium. */
function isSnap(path) {
  const program = realpathSync(path)
  if (basename(program) === 'snap') return true
  const isScript = statSync(program).size < 10_000
  return isScript && readFileSync(program, 'utf8').includes('/snap/bin/')
}

/**
 * Builds the program if any source file has changed since the last build. Compares the sum of all modification times.
 * Looking only for newer files would miss changes if the clock was wrong.
 */
function buildIfChanged() {
  const stampFile = join('dist', '.built')
  const rootFiles = readdirSync('.').filter((name) => /\.(ts|mjs|json)$/.test(name))
  const timesSum = String(sumModificationTimes([...SOURCE_FOLDERS, ...rootFiles]))
  const isUpToDate = existsSync(stampFile) && readFileSync(stampFile, 'utf8') === timesSum
  if (isUpToDate) return
  const started = Date.now()
  runOrExit(process.execPath, ['build.mjs'])
  writeFileSync(stampFile, timesSum)
  console.log(`Built in ${((Date.now() - started) / 1000).toFixed(1)} s.`)
}

function sumModificationTimes(paths) {
  let sum = 0
  for (const path of paths) {
    if (!existsSync(path)) continue
    const info = statSync(path)
    sum += Math.round(info.mtimeMs)
    if (info.isDirectory()) sum += sumModificationTimes(readdirSync(path).map((name) => join(path, name)))
  }
  return sum
}

/** Starts the local services, which replace the hosted ones. They end by themselves when this process ends. */
function startServices() {
  const child = fork('dist/node/dev/services.js', { stdio: 'inherit' })
  return new Promise((resolve) => {
    // If the code isn't 0, the services have already printed the reason.
    child.on('exit', (code) => (code ? process.exit(1) : exitWithError('The local services ended.')))
    child.on('message', ({ ready, publishableKey }) => {
      if (!ready) return
      resolve({
        publishableKey,
        stop() {
          child.removeAllListeners('exit')
          child.disconnect()
        },
      })
    })
  })
}

function runOrExit(program, args, env) {
  if (!tryToRun(program, args, env)) process.exit(1)
}

/** Runs a program, and returns whether it succeeded. */
function tryToRun(program, args, env = {}) {
  const { status, error } = spawnSync(program, args, {
    stdio: 'inherit',
    env: { ...process.env, ...env },
    // On Windows, npm is a script, which needs a shell. Start other programs without one, because a shell would split
    // the path of Node.js at its spaces.
    shell: process.platform === 'win32' && program === 'npm',
  })
  if (error?.code === 'ENOENT') exitWithError(`Orvale needs ${program}, which isn't installed.`)
  if (error) exitWithError(`${program} can't be run: ${error.message}`)
  return status === 0
}

/** Returns the path of an installed program, or undefined if it isn't installed. */
function findProgram(name) {
  const folders = (process.env.PATH ?? '').split(delimiter)
  return folders.map((folder) => join(folder, name)).find(isExecutable)
}

function isExecutable(path) {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

function exitWithError(message) {
  console.error(message)
  process.exit(1)
}
