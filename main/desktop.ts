/**
 * Creates the desktop shell, which shows the program's pages in the user's browser. Also decides what these pages are
 * allowed to do.
 */

import { readFileSync } from 'node:fs'
import { isDev, TINFOIL_VERIFICATION_CENTER_ORIGIN } from '#config/environment.ts'
import { createLogger } from '#services/logging/logger.ts'
import { PAGE_ORIGIN } from '#shared/page-origin.ts'
import { createShell, type Shell } from '#shell/shell.ts'
import { receiveMessage } from './ipc/messages.ts'
import { answerRequest } from './ipc/requests.ts'
import { getBrowserProfileDir } from './paths.ts'
import { servePage } from './window/pages.ts'
import { findMisspelledWords } from './window/spelling.ts'

const log = createLogger('WindowManager')

/**
 * Browser arguments that block the internet during development. Only the AI service's verification center is still
 * loaded, which the window shows in a frame. All other requests to the internet go to a proxy that doesn't exist.
 * Without this, the browser would contact its vendor at each start, and also to check whether a typed password is known
 * to be stolen.
 */
const BLOCK_INTERNET_ARGS = [
  '--proxy-server=127.0.0.1:1',
  `--proxy-bypass-list=${new URL(TINFOIL_VERIFICATION_CENTER_ORIGIN).hostname}`,
]

let shell: Shell | null = null

export function desktop(): Shell {
  shell ??= createShell({
    name: 'Orvale',
    origin: PAGE_ORIGIN,
    userDataDir: getBrowserProfileDir(),
    size: { width: 1200, height: 800 },
    dev: isDev,
    prelude: readPageScript('shell/page/prelude.js'),
    bridge: createBridgeScript(),
    // In development, the page connects to the backend and the AI service on this machine. The browser allows that only
    // with the permission "loopbackNetwork".
    permissions: ['clipboardSanitizedWrite', ...(isDev ? ['loopbackNetwork'] : [])],
    browserArgs: isDev ? [...BLOCK_INTERNET_ARGS, ...getCustomBrowserArgs()] : [],
    serve: servePage,
    handleRequest: (window, channel, args) => answerRequest(channel, args, window),
    handleMessage: (_window, channel, args) => receiveMessage(channel, args),
    mayOpenFrame: (url) => URL.canParse(url) && new URL(url).origin === TINFOIL_VERIFICATION_CENTER_ORIGIN,
    checkWords: findMisspelledWords,
    onMessageBoxNotShown: ({ message }) => log.warn('A message box could not be shown', { message }),
  })
  return shell
}

function getCustomBrowserArgs(): string[] {
  const args = process.env.ORVALE_BROWSER_ARGS ?? ''
  return args.split(' ').filter(Boolean)
}

/** Returns the script that gives the page its API objects. */
function createBridgeScript(): string {
  const environment = {
    platform: process.platform,
    isDev,
    localSupabasePublishableKey: (isDev && process.env.ORVALE_LOCAL_SUPABASE_KEY) || null,
  }
  return `${readPageScript('bridge/index.js')}
      orvaleBridge.publishBridge(ipc, expose, ${JSON.stringify(environment)})`
}

/** Returns the text of a script that the build has made for the page. */
function readPageScript(path: string): string {
  return readFileSync(new URL(`../../page/${path}`, import.meta.url), 'utf8')
}
