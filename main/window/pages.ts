/** Gives the browser the files of the page, with a header that limits what the page may load. */

import { readFile } from 'node:fs/promises'
import { extname, join, normalize, sep } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { isDev, SUPABASE_URL, TINFOIL_PROXY_URL, TINFOIL_VERIFICATION_CENTER_ORIGIN } from '#config/environment.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { ServedFile } from '#shell/shell.ts'

const log = createLogger('WindowManager')

const DEV_SERVER_URL = 'http://127.0.0.1:5173'
const DEV_SERVER_TIMEOUT_MS = 30_000

export const useDevServer = isDev && process.env.ORVALE_USE_BUILT_RENDERER !== '1'

const builtPageFolder = fileURLToPath(new URL('../../window/', import.meta.url))

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
}

export async function servePage(path: string, url: URL): Promise<ServedFile> {
  const file = useDevServer ? await fetchFromDevServer(url) : await readBuiltFile(path)
  return { ...file, headers: { ...file.headers, 'Content-Security-Policy': buildContentSecurityPolicy() } }
}

async function readBuiltFile(path: string): Promise<ServedFile> {
  const file = join(builtPageFolder, normalize(path === '/' ? '/index.html' : path))
  const contentType = CONTENT_TYPES[extname(file)]
  const isInPageFolder = file.startsWith(builtPageFolder) && !file.endsWith(sep)
  if (!isInPageFolder || !contentType) return notFound()
  try {
    return { headers: { 'Content-Type': contentType }, body: await readFile(file) }
  } catch (error) {
    log.error('Failed to load', { error }) // without this file, the window may stay blank
    return notFound()
  }
}

const notFound = (): ServedFile => ({ status: 404, headers: {}, body: new Uint8Array() })

async function fetchFromDevServer(url: URL): Promise<ServedFile> {
  const devServerUrl = DEV_SERVER_URL + url.pathname + url.search
  try {
    const response = await fetch(devServerUrl, { signal: AbortSignal.timeout(30_000) })
    return {
      status: response.status,
      headers: { 'Content-Type': response.headers.get('content-type') ?? 'application/octet-stream' },
      body: new Uint8Array(await response.arrayBuffer()),
    }
  } catch (error) {
    log.error('Failed to load', { error, validatedURL: devServerUrl })
    return { status: 502, headers: {}, body: new Uint8Array() }
  }
}

/**
 * Waits until the development server responds, but at most 30 seconds. Doesn't throw an error after that, because the
 * page is loaded anyway, and the window then shows what is wrong.
 */
export async function waitForDevServer(): Promise<void> {
  const deadline = Date.now() + DEV_SERVER_TIMEOUT_MS
  for (;;) {
    try {
      await checkServerOnce(DEV_SERVER_URL)
      log.debug('Dev server is ready')
      return
    } catch (error) {
      if (Date.now() > deadline) {
        log.error('Error waiting for dev server', { error })
        return
      }
      await sleep(250)
    }
  }
}

async function checkServerOnce(url: string): Promise<void> {
  const response = await fetch(url, { signal: AbortSignal.timeout(2000) })
  await response.body?.cancel()
  if (response.status !== 200 && response.status !== 304) throw new Error(`Status ${response.status}`)
}

const toWebSocketUrl = (url: string) => url.replace(/^http/, 'ws')

function buildContentSecurityPolicy(): string {
  const devScripts = useDevServer ? ["'unsafe-eval'", "'unsafe-inline'"] : []
  const devSockets = useDevServer ? [toWebSocketUrl(DEV_SERVER_URL)] : []
  const frames = ["'self'", TINFOIL_VERIFICATION_CENTER_ORIGIN]
  const directives: [name: string, ...sources: string[]][] = [
    ['default-src', "'self'"],
    ['script-src', "'self'", ...devScripts],
    ['style-src', "'self'", "'unsafe-inline'"],
    [
      'connect-src',
      "'self'",
      SUPABASE_URL,
      toWebSocketUrl(SUPABASE_URL),
      new URL(TINFOIL_PROXY_URL).origin,
      ...devSockets,
    ],
    ['frame-src', ...frames],
    ['child-src', ...frames],
    ['img-src', "'self'", 'data:', 'blob:'],
    ['font-src', "'self'", 'data:'],
    ['object-src', "'none'"],
    ['base-uri', "'self'"],
  ]
  return directives.map((directive) => directive.join(' ')).join('; ')
}
