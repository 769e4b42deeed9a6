import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { type Dirent, readdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { PageError, ShellWindow, WindowEvents } from './shell.ts'
import { ORIGIN, startTestShell } from './test-shell.ts'
import { AppWindow } from './window.ts'

/** The global that the test pages get from `startTestShell`. */
declare const ipc: {
  request(channel: string, ...args: unknown[]): Promise<unknown>
  on(channel: string, listener: (...args: unknown[]) => void): () => void
}
declare const __shell: ((text: string) => void) | undefined

let hasFrameReachedMain = false
const slowResponses: ((value: string) => void)[] = []
const largeImage = new Uint8Array(5 * 1024 * 1024).map((_, index) => index * 7)

const handlers: Record<string, (window: ShellWindow, ...args: never[]) => unknown> = {
  echo: (_window, ...values) => values,
  fail: () => Promise.reject(new Error('The drawer is stuck')),
  image: () => ({ status: 'available', bytes: largeImage }),
  checksum: (_window, bytes: Uint8Array) => bytes.reduce((sum, byte) => (sum * 31 + byte) % 65521, 0),
  slow: () => new Promise((resolve) => slowResponses.push(resolve)),
  hear: (window) => {
    window.send('note', 1)
    window.send('note', 2)
    setTimeout(() => window.send('note', 3))
    return 'answer'
  },
  spy: () => {
    hasFrameReachedMain = true
  },
}

const FAULTY_SCRIPT = `
  class PenError extends TypeError {}
  const dry = new PenError('Dear diary\\n    at home (https://example.com/secret:1:1)')
  console.error('The %s is %o', 'pen', 'dry')
  console.error('Could not write', dry)
  Promise.reject(dry)
  setTimeout(() => { throw 'ink' })`

const { shell, userDataDir, openWindow, closeShell } = startTestShell(
  {
    '/': `<title>Test</title><a target=_blank href="https://example.com/help">help</a>
      <a id=inside href="/other">other</a>`,
    '/faulty': `<script>${FAULTY_SCRIPT}</script><script>this is no script</script>`,
    '/frames': `<iframe src="/"></iframe><iframe srcdoc="<p>x"></iframe><iframe></iframe>`,
    '/other-origin': `<script>for (const name of ['refused', 'allowed'])
      document.write('<iframe src="http://127.0.0.1:' + location.search.slice(1) + '/' + name + '"></iframe>')</script>`,
  },
  {
    permissions: ['loopbackNetwork', 'no such permission'],
    mayOpenFrame: (url) => url.endsWith('/allowed'),
    handleRequest(window, channel, args) {
      const handler = handlers[channel]
      if (!handler) throw new Error(`Nobody answers "${channel}"`)
      return handler(window, ...(args as never[]))
    },
  },
)

let first: { window: ShellWindow; page: Page }
beforeAll(async () => {
  first = await openWindow()
})
afterAll(closeShell)

const nextEvent = <Event extends keyof WindowEvents>(window: ShellWindow, event: Event) =>
  new Promise<WindowEvents[Event]>((resolve) => {
    const listener = (...args: WindowEvents[Event]) => {
      window.off(event, listener)
      resolve(args)
    }
    window.on(event, listener)
  })

async function closeWindow(window: ShellWindow) {
  const closed = nextEvent(window, 'closed')
  window.destroy()
  await closed
}

test('transfers values unchanged in both directions, including bytes and undefined arguments', async () => {
  const [receivedJson, isBytes] = await first.page.evaluate(async () => {
    const sent = { list: [{ bytes: new Uint8Array([0, 255]) }], text: 'é "q" \u2028', $bytes: 'AA', none: null }
    const received = (await ipc.request('echo', undefined, sent, 1)) as [undefined, typeof sent, number]
    return [JSON.stringify(received), received[0] === undefined && received[1].list[0]?.bytes instanceof Uint8Array]
  })
  expect(isBytes).toBe(true)
  expect(JSON.parse(String(receivedJson))).toEqual([
    null,
    { list: [{ bytes: { 0: 0, 1: 255 } }], text: 'é "q" \u2028', $bytes: 'AA', none: null },
    1,
  ])
})

test.each([
  ['fail', 'The drawer is stuck'],
  ['unknown', 'Nobody answers "unknown"'],
])('rejects a failed request to "%s" with only the error text', async (channel, text) => {
  const message = await first.page.evaluate((name) => ipc.request(name).catch((error) => error.message), channel)
  expect(message).toBe(text)
})

test('delivers notices and responses in the order in which they were sent', async () => {
  const heard = await first.page.evaluate(async () => {
    const heard: unknown[] = []
    const stop = ipc.on('note', (n) => heard.push(n))
    const answered = ipc.request('hear').then((answer) => heard.push(answer))
    while (heard.length < 4) await ipc.request('echo')
    stop()
    await answered
    return heard
  })
  expect(heard).toEqual([1, 2, 'answer', 3])
})

test('transfers large images in both directions', async () => {
  const [isImageWhole, receivedChecksum] = await first.page.evaluate(async () => {
    const { bytes } = (await ipc.request('image')) as { bytes: Uint8Array }
    const isWhole = bytes.length === 5 * 1024 * 1024 && bytes.every((byte, index) => byte === ((index * 7) & 255))
    const sent = ipc.request('checksum', bytes)
    bytes.fill(0) // changing the bytes after the request must not change what arrives
    return [isWhole, await sent]
  })
  expect(isImageWhole).toBe(true)
  expect(receivedChecksum).toBe(handlers.checksum?.(first.window, largeImage as never))
})

test('reports the kind, place and text of errors in a page', async () => {
  const window = await shell.createWindow('/faulty')
  const errors: PageError[] = []
  window.on('page-error', (error) => errors.push(error))
  await vi.waitUntil(() => errors.length === 5)
  const dry = { kind: 'PenError', place: 'faulty:3:15' }
  const expected = [
    { kind: 'console.error', place: 'faulty:4:11', text: 'The pen is dry' },
    { ...dry, text: expect.stringContaining('Could not write TypeError: Dear diary') },
    { ...dry, text: expect.stringContaining('(in promise) TypeError: Dear diary') },
    { kind: 'string', place: expect.stringMatching(/^faulty:7/), text: 'Uncaught ink' },
    { kind: 'SyntaxError', place: expect.stringMatching(/^faulty:7/), text: expect.anything() },
  ]
  expect(errors).toEqual(expect.arrayContaining(expected))
  await closeWindow(window)
})

test('says that a window has no page if the page could not be loaded', async () => {
  expect(first.window.hasPage).toBe(true)
  const window = await shell.createWindow('/missing')
  await vi.waitUntil(() => !window.isLoading)
  expect(window.hasPage).toBe(false)
  await closeWindow(window)
})

test('does not send a reloaded page the responses to requests of the previous page', async () => {
  const { window, page } = first
  await page.evaluate(() => void ipc.request('slow'))
  await vi.waitUntil(() => slowResponses.length === 1)
  // Playwright may notice the new page later than the shell.
  const loaded = Promise.all([nextEvent(window, 'loaded'), page.waitForEvent('load')])
  await page.evaluate('location.reload()')
  await loaded
  const answer = page.evaluate(() => ipc.request('slow'))
  await vi.waitUntil(() => slowResponses.length === 2)
  for (const [index, resolve] of slowResponses.entries()) resolve(`answer ${index}`)
  expect(await answer).toBe('answer 1')
})

test('allows copy, cut and paste on a Russian keyboard, and blocks the shortcut for a new tab', async () => {
  const { page, window } = await openWindow()
  const devtools = await page.context().newCDPSession(page)
  const press = async (key: string, letter: string) => {
    const windowsVirtualKeyCode = letter.charCodeAt(0)
    const pressed = { key, code: `Key${letter}`, windowsVirtualKeyCode, modifiers: 2 }
    for (const type of ['rawKeyDown', 'keyUp'] as const)
      await devtools.send('Input.dispatchKeyEvent', { type, ...pressed })
  }
  await page.evaluate(`document.body.innerHTML = '<input value=дом>'
    document.querySelector('input').focus()
    addEventListener('keydown', (event) => setTimeout(() => { window.isTabRefused = event.defaultPrevented }))`)
  const text = () => page.evaluate("document.querySelector('input').value")
  await press('ф', 'A')
  await press('ч', 'X')
  await expect.poll(text).toBe('')
  await press('м', 'V')
  await press('м', 'V')
  await expect.poll(text).toBe('домдом')
  await press('е', 'T')
  await expect.poll(() => page.evaluate('window.isTabRefused')).toBe(true)
  await closeWindow(window)
})

test('ignores messages from frames', async () => {
  const { window, page } = await openWindow('/frames')
  for (const frame of page.frames().slice(1)) {
    const bridge = await frame.evaluate(() => {
      // An empty frame may still have the function, but the shell must ignore its messages.
      if (typeof __shell === 'function') __shell('["request",1,"spy",[],[]]')
      return typeof ipc
    })
    expect(bridge).toBe('undefined')
  }
  await page.evaluate(() => ipc.request('echo'))
  expect(hasFrameReachedMain).toBe(false)
  await closeWindow(window)
})

test('loads other origins only in frames that `mayOpenFrame` allows', async () => {
  const requestedPaths: string[] = []
  const server = createServer(({ url }, response) => {
    requestedPaths.push(String(url))
    response.setHeader('content-type', 'text/html')
    response.end('<p>Other origin')
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  const { window, page } = await openWindow(`/other-origin?${port}`)
  const allowed = () => page.frames().find((frame) => frame.url().endsWith('/allowed'))
  await expect.poll(() => allowed()?.evaluate(() => typeof ipc)).toBe('undefined')
  expect(requestedPaths).toEqual(['/allowed'])
  await closeWindow(window)
  server.close()
})

test.each([
  ['navigation-blocked', 'https://example.com/', "location.href = 'https://example.com/'"],
  ['navigation-blocked', `${ORIGIN}.example.com/`, `location.href = '${ORIGIN}.example.com/'`],
  ['open-blocked', 'https://example.com/a', "open('https://example.com/a')"],
  ['open-blocked', 'https://example.com/help', "document.querySelector('a').click()"],
  [
    'open-blocked',
    `${ORIGIN}/other`,
    "document.querySelector('#inside').dispatchEvent(new MouseEvent('click', {ctrlKey: true, bubbles: true, cancelable: true}))",
  ],
] as const)('emits "%s" for %s and keeps the page', async (event, url, action) => {
  const blocked = nextEvent(first.window, event)
  await first.page.evaluate(`void (${action})`)
  expect(await blocked).toEqual([url])
  expect(first.page.url()).toBe(`${ORIGIN}/`)
  expect(shell.windows.size).toBe(1)
})

test('keeps the page and the window open when the browser itself starts a reload', async () => {
  const { page } = first
  await page.evaluate("document.body.append('The last words')")
  const session = await page.context().newCDPSession(page)
  await session.send('Page.enable')
  const answered = new Promise((resolve) => session.once('Page.javascriptDialogClosed', resolve))
  session.send('Page.reload').catch(() => {})
  await answered
  expect(await page.innerText('body')).toContain('The last words')
})

test('closes a window unless a listener prevents it', async () => {
  const { window, page } = first
  const refused = new Promise<void>((resolve) => {
    const refuse = (request: { preventDefault(): void }) => {
      request.preventDefault()
      window.off('close', refuse)
      resolve()
    }
    window.on('close', refuse)
  })
  await page.close({ runBeforeUnload: true })
  await refused
  expect(await page.evaluate(() => ipc.request('echo', 'still here'))).toEqual(['still here'])

  const allClosed = new Promise<void>((resolve) => shell.on('window-all-closed', resolve))
  await page.close({ runBeforeUnload: true })
  await allClosed
  expect(window.isDestroyed).toBe(true)
})

test('restores a crashed page with a reload', async () => {
  const { window, page } = await openWindow('/#/day')
  const crashed = nextEvent(window, 'crashed')
  const session = await page.context().newCDPSession(page)
  session.send('Page.crash').catch(() => {})
  await crashed
  expect(window.isCrashed).toBe(true)
  const loaded = nextEvent(window, 'loaded')
  await window.reload()
  await loaded
  expect([window.isCrashed, window.url]).toEqual([false, `${ORIGIN}/#/day`])
  await closeWindow(window)
})

test('keeps typed text and search terms out of the browser profile, even when the page crashes', async () => {
  const separate = startTestShell({ '/': '<link rel=icon href="data:image/svg+xml,<svg/>"><textarea></textarea>' })
  const { page, window } = await separate.openWindow()
  await page.fill('textarea', 'absurd avoid scissors')
  await page.evaluate("location.hash = '/search?q=scissors'")
  await sleep(1500) // the browser saves text fields once a second
  const crashed = nextEvent(window, 'crashed')
  const session = await page.context().newCDPSession(page)
  session.send('Page.crash').catch(() => {})
  await crashed
  await separate.shell.exit()
  const files = readdirSync(separate.userDataDir, { recursive: true, withFileTypes: true }).filter((file) =>
    file.isFile(),
  )
  const secrets = [Buffer.from('scissors'), Buffer.from('scissors', 'utf16le')]
  const hasSecret = ({ parentPath, name }: Dirent) => {
    const content = readFileSync(join(parentPath, name))
    return name.endsWith('.dmp') || secrets.some((text) => content.includes(text))
  }
  expect(files.filter(hasSecret).map(({ name }) => name)).toEqual([])
  await separate.closeShell()
})

test.runIf(process.platform === 'linux')('keeps the temporary files of pages in memory, not on the disk', async () => {
  const session = await first.page.context().browser()?.newBrowserCDPSession()
  const processes = (await session?.send('SystemInfo.getProcessInfo'))?.processInfo ?? []
  const pages = processes.filter(({ type }) => type === 'renderer')
  // `readlink` prints deleted files as "/folder/name (deleted)".
  const deletedFiles = pages
    .flatMap(({ id }) => spawnSync('readlink', openFiles(id), { encoding: 'utf8' }).stdout.split('\n'))
    .filter((file) => file.endsWith('(deleted)'))
  expect(deletedFiles).not.toEqual([])
  expect(deletedFiles.filter((file) => !/^\/(dev\/shm\/|memfd:)/.test(file))).toEqual([])
})

const openFiles = (id: number) => readdirSync(`/proc/${id}/fd`).map((file) => `/proc/${id}/fd/${file}`)

test('closes a window that could not be prepared', async () => {
  const windowCount = shell.windows.size
  vi.spyOn(AppWindow.prototype, 'prepare').mockRejectedValueOnce(new Error('No room'))
  await expect(shell.createWindow('/')).rejects.toThrow('No room')
  await expect.poll(() => shell.windows.size).toBe(windowCount)
})

test('opens a new window after the browser was killed', async () => {
  const { window, page } = await openWindow()
  const ended = new Promise((resolve) => shell.on('browser-exit', resolve))
  const session = await page.context().browser()?.newBrowserCDPSession()
  session?.send('Browser.crash').catch(() => {})
  await ended
  expect(window.isDestroyed).toBe(true)
  const again = await openWindow()
  expect(await again.page.evaluate(() => ipc.request('echo', 1))).toEqual([1])
})

test('starts again right after the main process was killed', async () => {
  const program = ['--import', 'tsx', 'shell/shell.test-program.ts', userDataDir]
  await shell.exit()
  const killed = spawn(process.execPath, program)
  await once(killed.stdout, 'data')
  killed.kill('SIGKILL')
  const { page } = await openWindow()
  expect(await page.evaluate(() => ipc.request('echo', 2))).toEqual([2])
})
