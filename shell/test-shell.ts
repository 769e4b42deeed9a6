/** A shell with real windows in a headless browser, for tests. Playwright drives the pages beside it. */

import { mkdtempSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { buildSync } from 'esbuild'
import { chromium, type Page } from 'playwright-core'
import { createShell, type Shell, type ShellOptions, type ShellWindow } from './shell.ts'
import type { AppWindow } from './window.ts'

export const ORIGIN = 'https://app.example.invalid'

export interface TestShell {
  shell: Shell
  userDataDir: string
  /** Opens a window, waits until its page has loaded, and answers both. */
  open(route?: string): Promise<{ window: ShellWindow; page: Page }>
  end(): Promise<void>
}

/** `pages` holds the HTML of each path; the bridge publishes the line to the main process as the global `ipc`. */
export function startTestShell(pages: Record<string, string>, options: Partial<ShellOptions> = {}): TestShell {
  const userDataDir = options.userDataDir ?? mkdtempSync(join(tmpdir(), 'shell-'))
  const shell = createShell({
    name: 'Test',
    origin: ORIGIN,
    userDataDir,
    size: { width: 1000, height: 700 },
    dev: false,
    prelude: bundlePrelude(),
    bridge: `expose('ipc', ipc)`,
    permissions: ['clipboardSanitizedWrite'],
    browserArgs: ['--headless', '--remote-debugging-port=0'],
    serve: async (path) => ({
      status: pages[path] === undefined ? 404 : 200,
      headers: { 'content-type': 'text/html; charset=utf-8' },
      body: Buffer.from(pages[path] === undefined ? '' : `<!doctype html>${pages[path]}`),
    }),
    answer: (_window, channel) => {
      throw new Error(`Nobody answers "${channel}"`)
    },
    message: () => {},
    ...options,
  })
  return {
    shell,
    userDataDir,
    async open(route = '/') {
      const window = await shell.createWindow(route)
      await new Promise<void>((resolve) => window.on('loaded', resolve))
      return { window, page: await findPage(userDataDir, window as AppWindow) }
    },
    async end() {
      await shell.exit()
      await rm(userDataDir, { recursive: true, force: true, maxRetries: 10 })
    },
  }
}

function bundlePrelude(): string {
  const entry = fileURLToPath(new URL('page/prelude.ts', import.meta.url))
  const { outputFiles } = buildSync({ entryPoints: [entry], bundle: true, write: false, format: 'iife' })
  return outputFiles[0]?.text ?? ''
}

/** Several windows may show the same address. */
async function findPage(userDataDir: string, { targetId, url }: AppWindow): Promise<Page> {
  const [port] = readFileSync(join(userDataDir, 'DevToolsActivePort'), 'utf8').split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const pages = browser.contexts().flatMap((context) => context.pages())
  // Without a listener Playwright itself answers the close question, and lets the page go.
  for (const page of pages) page.on('dialog', () => {})
  for (const page of pages.filter((page) => page.url() === url)) {
    const session = await page.context().newCDPSession(page)
    const { targetInfo } = await session.send('Target.getTargetInfo')
    await session.detach()
    if (targetInfo.targetId === targetId) return page
  }
  throw new Error(`No page shows ${url}`)
}
