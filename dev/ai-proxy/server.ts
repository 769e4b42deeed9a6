import { createServer } from 'node:http'
import { type Listening, listen } from '../listen.ts'

const NO_MODEL = JSON.stringify({
  error: 'The local AI proxy has no model configured, so nothing is analysed or answered.',
  errorCode: 'model_not_configured',
})

/** Stands in for the confidential AI proxy. It has no model behind it yet, and says so to whoever asks. */
export function startAiProxy({ port = 8787 }: { port?: number } = {}): Promise<Listening> {
  const server = createServer((request, response) => {
    request.resume()
    response.writeHead(503, {
      'content-type': 'application/json; charset=utf-8',
      'x-orvale-ai-error-source': 'proxy',
      'x-orvale-local-service': 'ai-proxy',
    })
    response.end(NO_MODEL)
  })
  return listen(server, port)
}
