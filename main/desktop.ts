/** The one desktop shell of this process, and what Orvale's pages may do in it. */

import { readFileSync } from 'node:fs'
import { isDev, VERIFICATION_CENTER_ORIGIN } from '#config/environment.ts'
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
 * All that the page needs is on this machine, but for one frame. Every other address leads to a proxy that isn't there, or the
 * browser would tell its maker of each start, and ask there whether the password of a sign-in is a known one.
 */
const QUIET = ['--proxy-server=127.0.0.1:1', `--proxy-bypass-list=${new URL(VERIFICATION_CENTER_ORIGIN).hostname}`]

let shell: Shell | null = null

export function desktop(): Shell {
  shell ??= createShell({
    name: 'Orvale',
    origin: PAGE_ORIGIN,
    userDataDir: getBrowserProfileDir(),
    size: { width: 1200, height: 800 },
    dev: isDev,
    prelude: readPageScript('shell/page/prelude.js'),
    bridge: `${readPageScript('bridge/index.js')}
      orvaleBridge.publishBridge(ipc, expose, ${JSON.stringify(bridgeEnvironment())})`,
    // In development the backend and the AI proxy run on this machine, and calls to it need a permission of their own.
    permissions: ['clipboardSanitizedWrite', ...(isDev ? ['loopbackNetwork'] : [])],
    browserArgs: isDev ? [...QUIET, ...(process.env.ORVALE_BROWSER_ARGS ?? '').split(' ').filter(Boolean)] : [],
    serve: servePage,
    handleRequest: (window, channel, args) => answerRequest(channel, args, window),
    handleMessage: (_window, channel, args) => receiveMessage(channel, args),
    mayOpenFrame: (url) => URL.canParse(url) && new URL(url).origin === VERIFICATION_CENTER_ORIGIN,
    checkWords: findMisspelledWords,
    onMessageBoxNotShown: ({ message }) => log.warn('A message box could not be shown', { message }),
  })
  return shell
}

function bridgeEnvironment() {
  return {
    platform: process.platform,
    isDev,
    localSupabasePublishableKey: (isDev && process.env.ORVALE_LOCAL_SUPABASE_KEY) || null,
  }
}

/** Built beside the main process's own script. */
function readPageScript(path: string): string {
  return readFileSync(new URL(`../../page/${path}`, import.meta.url), 'utf8')
}
