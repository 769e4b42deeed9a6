import type { Cdp } from './cdp.ts'
import type { ServedFile, ShellOptions } from './shell.ts'
import { type AppWindow, DOWNLOAD_PATH } from './window.ts'

interface PausedRequest {
  requestId: string
  frameId: string
  request: { url: string }
}

/**
 * Handles the requests of the pages. Requests to the private origin are answered by `options.serve`. Documents of other
 * origins are blocked, unless they load in a frame and `options.mayOpenFrame` allows them.
 */
export async function interceptRequests(cdp: Cdp, options: ShellOptions, windows: Set<AppWindow>): Promise<void> {
  const { origin } = options
  const handleRequest = async ({ requestId, frameId, request }: PausedRequest) => {
    // The id of a page's top frame is also the `targetId` of its window. For other frames, no window is found.
    const window = [...windows].find(({ targetId }) => targetId === frameId)
    const isForOwnFile = request.url.startsWith(`${origin}/`)
    if (isForOwnFile) {
      const file = await getServedFile(options, new URL(request.url), window)
      return cdp.post('Fetch.fulfillRequest', { requestId, ...toProtocolResponse(file) })
    }
    const isAllowedFrame = !window && options.mayOpenFrame?.(request.url)
    if (isAllowedFrame) return cdp.post('Fetch.continueRequest', { requestId })
    window?.emit('navigation-blocked', request.url)
    cdp.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' }) // the window keeps its current page
  }

  cdp.on<PausedRequest>('Fetch.requestPaused', (paused) => void handleRequest(paused))
  await cdp.send('Fetch.enable', {
    patterns: [{ urlPattern: `${origin}/*` }, { urlPattern: '*', resourceType: 'Document' }],
  })
}

async function getServedFile(options: ShellOptions, url: URL, window: AppWindow | undefined): Promise<ServedFile> {
  try {
    if (url.pathname.startsWith(DOWNLOAD_PATH)) return getDownloadSlice(url.pathname, window)
    return await options.serve(decodeURIComponent(url.pathname), url)
  } catch {
    return { status: 500, headers: {}, body: new Uint8Array() }
  }
}

/** Returns one slice of a large response that the page fetches. */
function getDownloadSlice(path: string, window: AppWindow | undefined): ServedFile {
  const [transfer = '', index] = path.slice(DOWNLOAD_PATH.length).split('/')
  const slice = window?.connection?.takeDownloadSlice(transfer, Number(index))
  // Images of the journal must not stay behind in the browser's cache.
  const headers = { 'cache-control': 'no-store', 'content-type': 'application/octet-stream' }
  return slice ? { headers, body: slice } : { status: 404, headers, body: new Uint8Array() }
}

function toProtocolResponse({ status = 200, headers, body }: ServedFile) {
  return {
    responseCode: status,
    responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
    body: Buffer.from(body.buffer, body.byteOffset, body.length).toString('base64'),
  }
}
