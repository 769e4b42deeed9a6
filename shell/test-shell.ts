/**
 * Opens windows for tests with the same code as the application, but in a headless browser. Playwright connects to this
 * browser and controls the pages.
 */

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
  /** Opens a window and waits until its page has loaded. Returns the window with its Playwright page. */
  openWindow(route?: string): Promise<{ window: ShellWindow; page: Page }>
  closeShell(): Promise<void>
}

/**
 * Starts the shell with test pages. `pages` maps each URL path to its HTML. The scripts of the pages can send requests
 * to the main process with the global `ipc`.
 */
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
    handleRequest: (_window, channel) => {
      throw new Error(`Nobody answers "${channel}"`)
    },
    handleMessage: () => {},
    ...options,
  })
  return {
    shell,
    userDataDir,
    async openWindow(route = '/') {
      const window = await shell.createWindow(route)
      await new Promise<void>((resolve) => window.on('loaded', resolve))
      return { window, page: await findPlaywrightPage(userDataDir, window as AppWindow) }
    },
    async closeShell() {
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

/** Finds the Playwright page of a window. Several windows may show the same URL, so compare the target ids as well. */
async function findPlaywrightPage(userDataDir: string, { targetId, url }: AppWindow): Promise<Page> {
  const [port] = readFileSync(join(userDataDir, 'DevToolsActivePort'), 'utf8').split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const pages = browser.contexts().flatMap((context) => context.pages())
  // Before a page closes, the browser asks whether the user wants to leave it. Without a listener, Playwright would say
  // yes, and the page would close.
  for (const page of pages) page.on('dialog', () => {})
  for (const page of pages.filter((page) => page.url() === url)) {
    const session = await page.context().newCDPSession(page)
    const { targetInfo } = await session.send('Target.getTargetInfo')
    await session.detach()
    if (targetInfo.targetId === targetId) return page
  }
  throw new Error(`No page shows ${url}`)
}
