import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium } from 'playwright-core'
import { build, preview } from 'vite'

export interface BuiltPage {
  url: string
  browser: Browser
  close: () => Promise<void>
}

/**
 * Builds one page of `window/` as it is shipped and serves it to a real browser, without a main process: for tests and
 * measurements that an imitation of a browser would falsify.
 */
export async function startBuiltPage(path: string): Promise<BuiltPage> {
  const folder = await mkdtemp(join(tmpdir(), 'orvale-page-'))
  const options = { outDir: folder, emptyOutDir: false, rolldownOptions: { input: join('window', path) } }
  await build({ build: options, logLevel: 'error' })
  const server = await preview({ build: options, preview: { port: 0, host: '127.0.0.1' }, logLevel: 'error' })
  const browser = await chromium.launch({
    executablePath: process.env.ORVALE_BROWSER ?? '/usr/bin/chromium',
    args: ['--no-sandbox', '--enable-unsafe-swiftshader'],
  })
  return {
    url: new URL(path, server.resolvedUrls?.local[0]).href,
    browser,
    async close() {
      await browser.close()
      await server.close()
      await rm(folder, { recursive: true, force: true })
    },
  }
}
