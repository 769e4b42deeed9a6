import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

export interface AiProxy {
  url: string
  close(): Promise<void>
}

const NO_MODEL = JSON.stringify({
  error: 'The local AI proxy has no model configured, so nothing is analysed or answered.',
  errorCode: 'model_not_configured',
})

/** Stands in for the confidential AI proxy. It has no model behind it yet, and says so to whoever asks. */
export async function startAiProxy({ port = 8787 }: { port?: number } = {}): Promise<AiProxy> {
  const server = createServer((request, response) => {
    request.resume()
    response.writeHead(503, {
      'content-type': 'application/json; charset=utf-8',
      'x-orvale-ai-error-source': 'proxy',
      'x-orvale-local-service': 'ai-proxy',
    })
    response.end(NO_MODEL)
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, '127.0.0.1', resolve)
  })
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async close() {
      const closed = new Promise((resolve) => server.close(resolve))
      server.closeAllConnections()
      await closed
    },
  }
}
