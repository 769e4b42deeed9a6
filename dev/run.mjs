// The commands of "./orvale". Each first brings the machine into the state it needs, and is quick when nothing is to be done.
// Plain JavaScript, since it has to run before any package is installed.

import { fork, spawn, spawnSync } from 'node:child_process'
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

const SOURCES = ['backend', 'bridge', 'config', 'db', 'dev', 'main', 'services', 'shared', 'shell', 'window', 'workers']

/** The local backend's database takes most of it. */
const ROOM_AT_FIRST = 200e6

const commands = { start, test, dev }
const command = commands[process.argv[2]]
if (!command) stop('Usage: ./orvale start | ./orvale test | ./orvale dev')
requireNode()
await command()

async function start() {
  requireHome()
  prepare()
  await open({ ORVALE_USE_BUILT_RENDERER: '1' })
}

/** For work on a screen: the page follows its source while the program runs. */
async function dev() {
  requireHome()
  prepare()
  const { createServer } = await import('vite')
  const page = await createServer()
  process.removeAllListeners('SIGTERM') // its own answer would end this process while the program still saves
  await page.listen()
  await open({ ORVALE_USE_BUILT_RENDERER: '0' })
  await page.close()
}

function prepare() {
  const hasPackages = arePackagesInstalled() && fitsThisNode()
  // Whoever has to install something by hand should hear it at once.
  if (!hasPackages) requireNpm()
  installBrowser()
  if (!hasPackages) installPackages()
  build()
}

async function open(surroundings) {
  const backend = await startServices()
  const app = spawn(process.execPath, ['dist/node/main/index.js', ...process.argv.slice(3)], {
    stdio: 'inherit',
    env: {
      ...process.env,
      ORVALE_DEVELOPMENT: '1',
      ...surroundings,
      ORVALE_LOCAL_SUPABASE_KEY: backend.publishableKey,
    },
  })
  // On Windows the terminal tells the program by itself, and a signal from here would end it before it has saved.
  const passOn = process.platform === 'win32' ? () => {} : (signal) => app.kill(signal)
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, passOn)
  process.on('exit', () => app.kill()) // without its services it would turn to whoever takes their place
  const code = await new Promise((resolve) => app.on('exit', (exitCode, signal) => resolve(signal ? 1 : exitCode)))
  backend.stop()
  process.exitCode = code
}

async function test() {
  await requireFreePort()
  prepare()
  run('npm', ['run', '--silent', 'check'])
  run('npm', ['run', '--silent', 'types'])
  run('npm', ['run', '--silent', 'unit'])
  run('npm', ['run', '--silent', 'journeys'])
}

function requireNode() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  // What builds the page refuses those in between.
  if (major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19)) return
  stop(`Orvale needs Node.js 20.19, or 22.12 or newer; this is ${process.versions.node}.`)
}

/** The tests would use the local services of an open journal, and switch them off. */
async function requireFreePort() {
  const answer = await fetch('http://127.0.0.1:54321').catch(() => null)
  if (!answer) return
  const user = answer.headers.get('x-orvale-local-service')
  const who = user ? `Orvale is open for ${decodeURIComponent(user)}` : 'Another program uses port 54321'
  stop(`${who}, and the tests need its place. Quit it, then run this again.`)
}

/** The journal lies there, and the local backend's data. What fails later for want of room or rights says neither. */
function requireHome() {
  const home = homedir()
  const backend = join(home, '.local', 'share', 'orvale-local-backend')
  const isSudo = process.env.SUDO_USER && process.getuid?.() === 0 // and not "sudo -u ada"
  if (isSudo && statSync(backend, { throwIfNoEntry: false })?.uid !== 0)
    stop('Run this without sudo: your journal lies in the home folder of whoever starts Orvale.')
  try {
    mkdirSync(dirname(backend), { recursive: true })
    accessSync(dirname(backend), constants.W_OK)
  } catch {
    stop(`Orvale keeps your journal in your home folder, and can't write there: ${home}`)
  }
  const { bavail, bsize } = statfsSync(home)
  if (!existsSync(backend) && bavail * bsize < ROOM_AT_FIRST)
    stop(`Orvale needs 200 MB of room in your home folder: ${home}`)
}

/** The packages follow the lock file. Some are compiled here, which takes a minute or two on a new machine. */
function installPackages() {
  console.log('Installing packages. The first time, this takes a few minutes.')
  const compiler = onPath('ccache') ? { CC: 'ccache gcc', CXX: 'ccache g++' } : {}
  // Its warnings are about packages that ask for a newer Node.js than they need.
  const wishes = ['--no-fund', '--no-audit', '--loglevel=error', '--engine-strict=false']
  // Somebody's own settings may leave out what builds Orvale, and what compiles its database.
  const all = ['--include=dev', '--include=optional', '--ignore-scripts=false']
  const isDone = attempt('npm', ['ci', ...wishes, ...all], { ...compiler, ...ownHeaders() })
  // Without a network, some versions of npm end as if all had gone well.
  if (isDone && arePackagesInstalled()) return
  const missing = process.platform === 'win32' ? [] : ['python3', 'make', 'g++'].filter((name) => !onPath(name))
  if (missing.length === 0) stop('Not all packages could be installed. Is this machine online? Then run this again.')
  stop(`Not all packages could be installed. Some may have to be compiled, and this machine lacks ${missing.join(', ')}.
Install that (on Debian and its relatives: sudo apt install python3 build-essential), then run this again.`)
}

/** An older one, such as Debian's 9.2, can't read the lock file, and says that there is none. */
function requireNpm() {
  const { stdout } = spawnSync('npm', ['--version'], { encoding: 'utf8', shell: process.platform === 'win32' })
  if (!stdout) stop("Orvale needs npm, which isn't installed. It comes with Node.js from https://nodejs.org.")
  if (Number.parseInt(stdout, 10) >= 10) return
  stop(`Orvale needs npm 10 or newer; this is ${stdout.trim()}. "sudo npm install -g npm@10" brings it.`)
}

/** What is compiled against Node.js takes the headers that came with it, where there are any, instead of fetching them. */
function ownHeaders() {
  const prefix = dirname(dirname(process.execPath))
  return existsSync(join(prefix, 'include', 'node', 'node.h')) ? { npm_config_nodedir: prefix } : {}
}

function arePackagesInstalled() {
  const record = join('node_modules', '.package-lock.json') // npm writes it last
  if (!existsSync(record)) return false
  const packagesIn = (file) => JSON.parse(readFileSync(file, 'utf8')).packages
  const installed = packagesIn(record)
  // A copied folder can have the record of another one.
  const isThere = (path, version) => installed[path]?.version === version && existsSync(path)
  return Object.entries(packagesIn('package-lock.json')).every(
    ([path, { version, optional }]) => !path || optional || isThere(path, version),
  )
}

/** The database is compiled for the Node.js that installs it. After another one was installed, that can't load it. */
function fitsThisNode() {
  const database = resolve('node_modules/better-sqlite3-multiple-ciphers/build/Release/better_sqlite3.node')
  try {
    process.dlopen({ exports: {} }, database)
    return true
  } catch {
    return false
  }
}

/** Orvale's window is drawn by an installed browser of the Chromium family. */
function installBrowser() {
  const chosen = process.env.ORVALE_BROWSER
  if (chosen) {
    if (!existsSync(chosen)) stop(`ORVALE_BROWSER names a browser that isn't there: ${chosen}`)
    return
  }
  if (process.platform !== 'linux') return
  const browsers = JSON.parse(readFileSync('shell/browsers-on-linux.json', 'utf8'))
  const found = browsers.map(onPath).filter(Boolean)
  if (found.some((path) => !isSnap(path))) return
  const byHand = 'Orvale needs Chromium, Chrome, Edge or Brave. Install one, or name it in ORVALE_BROWSER.'
  if (found.length > 0) stop(`${byHand}\nThe Chromium that is here is a snap, which can't open Orvale's folder.`)
  if (process.getuid?.() !== 0 || !onPath('apt-get')) stop(byHand)
  console.log('Installing Chromium.')
  const env = { DEBIAN_FRONTEND: 'noninteractive' }
  run('apt-get', ['update', '-qq'], env)
  run('apt-get', ['install', '-y', '-qq', 'chromium'], env)
}

/** As Ubuntu's own Chromium is, or what starts it. */
function isSnap(path) {
  const program = realpathSync(path)
  return (
    basename(program) === 'snap' ||
    (statSync(program).size < 10_000 && readFileSync(program, 'utf8').includes('/snap/bin/'))
  )
}

/** Builds only when a source file has another time than at the last build. Not a later one: the clock may have been wrong. */
function build() {
  const stamp = join('dist', '.built')
  const rootFiles = readdirSync('.').filter((name) => /\.(ts|mjs|json)$/.test(name))
  const sources = String(sumOfTimes([...SOURCES, ...rootFiles]))
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === sources) return
  const started = Date.now()
  run(process.execPath, ['build.mjs'])
  writeFileSync(stamp, sources)
  console.log(`Built in ${((Date.now() - started) / 1000).toFixed(1)} s.`)
}

function sumOfTimes(paths) {
  let sum = 0
  for (const path of paths) {
    if (!existsSync(path)) continue
    const info = statSync(path)
    sum += Math.round(info.mtimeMs)
    if (info.isDirectory()) sum += sumOfTimes(readdirSync(path).map((name) => join(path, name)))
  }
  return sum
}

/** The stand-ins for the hosted services. They end by themselves when this process is gone. */
function startServices() {
  const child = fork('dist/node/dev/services.js', { stdio: 'inherit' })
  return new Promise((resolve) => {
    // Where they could not go on, they have said why.
    child.on('exit', (code) => (code ? process.exit(1) : stop('The local services ended.')))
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

function run(program, args, env) {
  if (!attempt(program, args, env)) process.exit(1)
}

/** Answers whether it ended well. */
function attempt(program, args, env = {}) {
  const { status, error } = spawnSync(program, args, {
    stdio: 'inherit',
    env: { ...process.env, ...env },
    shell: process.platform === 'win32' && program === 'npm', // a script there; a shell would split the path of Node.js
  })
  if (error?.code === 'ENOENT') stop(`Orvale needs ${program}, which isn't installed.`)
  if (error) stop(`${program} can't be run: ${error.message}`)
  return status === 0
}

/** Answers where the program lies. */
function onPath(name) {
  const places = (process.env.PATH ?? '').split(delimiter).map((directory) => join(directory, name))
  return places.find((path) => {
    try {
      accessSync(path, constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

function stop(message) {
  console.error(message)
  process.exit(1)
}
