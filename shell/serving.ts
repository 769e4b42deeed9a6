import type { Cdp } from './cdp.ts'
import type { ServedFile, ShellOptions } from './shell.ts'
import { type AppWindow, LENT_BYTES } from './window.ts'

interface PausedRequest {
  requestId: string
  frameId: string
  request: { url: string }
}

/**
 * The network of the pages: what lies under the private origin is answered here, and no document of another origin
 * loads but in a frame that may show it.
 */
export async function servePages(cdp: Cdp, options: ShellOptions, windows: Set<AppWindow>): Promise<void> {
  const { origin } = options

  cdp.on<PausedRequest>('Fetch.requestPaused', (paused) => void decide(paused))

  async function decide({ requestId, frameId, request }: PausedRequest): Promise<void> {
    const window = [...windows].find(({ targetId }) => targetId === frameId)
    if (request.url.startsWith(`${origin}/`)) {
      const { status = 200, headers, body } = await answer(new URL(request.url), window)
      cdp.post('Fetch.fulfillRequest', {
        requestId,
        responseCode: status,
        responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
        body: Buffer.from(body.buffer, body.byteOffset, body.length).toString('base64'),
      })
    } else if (!window && options.mayOpenFrame?.(request.url)) {
      cdp.post('Fetch.continueRequest', { requestId })
    } else {
      window?.emit('navigation-blocked', request.url)
      cdp.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' }) // the page stays as it is
    }
  }

  async function answer(url: URL, window: AppWindow | undefined): Promise<ServedFile> {
    try {
      if (url.pathname.startsWith(LENT_BYTES)) return lentBytes(url.pathname, window)
      return await options.serve(decodeURIComponent(url.pathname), url)
    } catch {
      return { status: 500, headers: {}, body: new Uint8Array() }
    }
  }

  await cdp.send('Fetch.enable', {
    patterns: [{ urlPattern: `${origin}/*` }, { urlPattern: '*', resourceType: 'Document' }],
  })
}

function lentBytes(path: string, window: AppWindow | undefined): ServedFile {
  const [transfer = '', index] = path.slice(LENT_BYTES.length).split('/')
  const body = window?.link?.lentSlice(transfer, Number(index))
  // Pictures of the journal must not stay behind in the browser's cache.
  const headers = { 'cache-control': 'no-store', 'content-type': 'application/octet-stream' }
  return body ? { headers, body } : { status: 404, headers, body: new Uint8Array() }
}
