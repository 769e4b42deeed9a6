/** A shell with real windows in a headless browser, for tests. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { buildSync } from 'esbuild'
import { createShell, type Shell, type ShellOptions, type ShellWindow } from './shell.ts'
import type { AppWindow } from './window.ts'

export const ORIGIN = 'https://app.example.invalid'

export const HTML = { 'content-type': 'text/html; charset=utf-8' }

export function bundlePrelude(): string {
  const entry = fileURLToPath(new URL('page/prelude.ts', import.meta.url))
  const [file] = buildSync({
    entryPoints: [entry],
    bundle: true,
    write: false,
    format: 'iife',
    target: 'chrome140',
  }).outputFiles
  return file?.text ?? ''
}

export interface TestShell {
  shell: Shell
  userDataDir: string
  /** Opens a window and waits until its page has loaded. */
  open(route?: string): Promise<ShellWindow>
  /** Runs an expression in the page and answers its (awaited) value. */
  run<Value>(window: ShellWindow, expression: string): Promise<Value>
  end(): Promise<void>
}

export function startTestShell(options: Partial<ShellOptions> = {}): TestShell {
  const userDataDir = mkdtempSync(join(tmpdir(), 'shell-'))
  const shell = createShell({
    name: 'Test',
    origin: ORIGIN,
    userDataDir,
    size: { width: 1000, height: 700 },
    dev: false,
    prelude: bundlePrelude(),
    bridge: `expose('ipc', ipc)`,
    permissions: ['clipboardSanitizedWrite'],
    browserArgs: ['--headless'],
    serve: async () => ({ headers: HTML, body: Buffer.from('<!doctype html><title>Test</title>') }),
    answer: (_window, channel) => {
      throw new Error(`Nobody answers ${channel}`)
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
      return window
    },
    run: (window, expression) => (window as AppWindow).evaluate(expression),
    async end() {
      await shell.exit()
      rmSync(userDataDir, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
