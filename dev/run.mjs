// The commands of "./orvale". Each first brings the machine into the state it needs, and is quick when nothing is to be done.
// Plain JavaScript, since it has to run before any package is installed.

import { fork, spawn, spawnSync } from 'node:child_process'
import {
  accessSync,
  constants,
  existsSync,
  readdirSync,
  readFileSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { delimiter, dirname, join } from 'node:path'

const SOURCES = ['backend', 'bridge', 'config', 'db', 'dev', 'main', 'services', 'shared', 'shell', 'window', 'workers']

const commands = { start, test, dev }
const command = commands[process.argv[2]]
if (!command) stop('Usage: ./orvale start | ./orvale test | ./orvale dev')
requireNode()
await command()

async function start() {
  prepare()
  await open({ ORVALE_USE_BUILT_RENDERER: '1' })
}

/** For work on a screen: the page follows its source while the program runs. */
async function dev() {
  prepare()
  const { createServer } = await import('vite')
  const page = await createServer()
  process.removeAllListeners('SIGTERM') // its own answer would end this process while the program still saves
  await page.listen()
  await open({ ORVALE_USE_BUILT_RENDERER: '0' })
  await page.close()
}

function prepare() {
  installPackages()
  installBrowser()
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
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => app.kill(signal))
  const code = await new Promise((resolve) => app.on('exit', (exitCode, signal) => resolve(signal ? 1 : exitCode)))
  backend.stop()
  process.exitCode = code
}

function test() {
  installPackages()
  installBrowser()
  run('npm', ['run', '--silent', 'check'])
  run('npm', ['run', '--silent', 'types'])
  build()
  run('npm', ['run', '--silent', 'unit'])
  run('npm', ['run', '--silent', 'journeys'])
}

function requireNode() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major > 20 || (major === 20 && minor >= 19)) return
  stop(`Orvale needs Node.js 20.19 or newer; this is ${process.versions.node}.`)
}

/** The packages follow the lock file. Some are compiled here, which takes a minute or two on a new machine. */
function installPackages() {
  if (arePackagesInstalled()) return
  console.log('Installing packages. The first time, this takes a few minutes.')
  const compiler = onPath('ccache') ? { CC: 'ccache gcc', CXX: 'ccache g++' } : {}
  run('npm', ['ci', '--no-fund', '--no-audit'], { ...compiler, ...ownHeaders() })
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

/** Orvale's window is drawn by an installed browser of the Chromium family. */
function installBrowser() {
  const chosen = process.env.ORVALE_BROWSER
  if (chosen) {
    if (!existsSync(chosen)) stop(`ORVALE_BROWSER names a browser that isn't there: ${chosen}`)
    return
  }
  if (process.platform !== 'linux') return
  const browsers = JSON.parse(readFileSync('shell/browsers-on-linux.json', 'utf8'))
  if (browsers.some(onPath)) return
  const byHand = 'Orvale needs Chromium, Chrome, Edge or Brave. Install one, or name it in ORVALE_BROWSER.'
  if (process.getuid?.() !== 0 || !onPath('apt-get')) stop(byHand)
  console.log('Installing Chromium.')
  const env = { DEBIAN_FRONTEND: 'noninteractive' }
  run('apt-get', ['update', '-qq'], env)
  run('apt-get', ['install', '-y', '-qq', 'chromium'], env)
}

/** Builds only when a source file is newer than the last build. */
function build() {
  const stamp = join('dist', '.built')
  const built = existsSync(stamp) ? statSync(stamp).mtimeMs : 0
  const rootFiles = readdirSync('.').filter((name) => /\.(ts|mjs|json)$/.test(name))
  if (built > Math.max(newest(SOURCES), newest(rootFiles))) return
  const started = new Date()
  run(process.execPath, ['build.mjs'])
  writeFileSync(stamp, '')
  utimesSync(stamp, started, started) // what was changed meanwhile may not be in it
  console.log(`Built in ${((Date.now() - started) / 1000).toFixed(1)} s.`)
}

function newest(paths) {
  let latest = 0
  for (const path of paths) {
    if (!existsSync(path)) continue
    const info = statSync(path)
    latest = Math.max(latest, info.mtimeMs)
    if (info.isDirectory()) latest = Math.max(latest, newest(readdirSync(path).map((name) => join(path, name))))
  }
  return latest
}

/** The stand-ins for the hosted services. They end by themselves when this process is gone. */
function startServices() {
  const child = fork('dist/node/dev/services.js', { stdio: 'inherit' })
  return new Promise((resolve) => {
    child.on('exit', (code) => stop(`The local services ended (${code ?? 'by a signal'}).`))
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

function run(program, args, env = {}) {
  const { status, error } = spawnSync(program, args, {
    stdio: 'inherit',
    env: { ...process.env, ...env },
    shell: process.platform === 'win32',
  })
  if (error) stop(`${program} can't be run: ${error.message}`)
  if (status !== 0) process.exit(status ?? 1)
}

function onPath(name) {
  return (process.env.PATH ?? '').split(delimiter).some((directory) => {
    try {
      accessSync(join(directory, name), constants.X_OK)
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
