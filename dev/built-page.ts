import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type BrowserContextOptions, chromium, type Page } from 'playwright-core'
import { build, preview } from 'vite'
import { findBrowser } from '#shell/browser.ts'

export interface BuiltPage {
  open(options?: BrowserContextOptions & { hash?: string; before?: () => void }): Promise<Page>
  close(): Promise<void>
}

/**
 * Builds an HTML file of `window/` and serves it to a real browser. Use this to test key presses, focus, sizes and the
 * browser's history, because simulated browsers behave differently there.
 */
export async function startBuiltPage(file: string): Promise<BuiltPage> {
  const folder = await mkdtemp(join(tmpdir(), 'orvale-page-'))
  const options = { outDir: folder, emptyOutDir: false, rolldownOptions: { input: `window/${file}` } }
  await build({ build: options, logLevel: 'error' })
  const server = await preview({ build: options, preview: { port: 0, host: '127.0.0.1' }, logLevel: 'error' })
  const browser = await chromium.launch({
    executablePath: findBrowser(),
    args: ['--no-sandbox', '--enable-unsafe-swiftshader'],
  })
  return {
    async open({ hash = '', before, ...context } = {}) {
      const page = await browser.newPage({ reducedMotion: 'reduce', ...context })
      if (before) await page.addInitScript(before)
      await page.goto(new URL(file + hash, server.resolvedUrls?.local[0]).href)
      return page
    },
    async close() {
      await browser.close()
      await server.close()
      await rm(folder, { recursive: true, force: true })
    },
  }
}
