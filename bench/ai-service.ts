/**
 * Runs the local AI service in its own process, as `./orvale start` does. Otherwise, its work would slow down what is
 * measured.
 */

import { fork } from 'node:child_process'
import { once } from 'node:events'
import { startAiProxy } from '#dev/ai-proxy/server.ts'

/** A request that contains this text gets an empty response at once. */
export const EMPTY_RESPONSE_MARKER = 'Only the way there and back counts.'

export async function startAiService(): Promise<{ url: string; stop: () => void }> {
  const service = fork(import.meta.filename)
  const [url] = await once(service, 'message')
  return { url, stop: () => void service.kill() }
}

if (process.argv[1] === import.meta.filename) {
  const service = await startAiProxy({ port: 0 })
  service.disturb({ holding: EMPTY_RESPONSE_MARKER, body: {} })
  process.send?.(service.url)
}
