/** The local AI service in a process of its own, as it has for everyone who starts the application. */

import { fork } from 'node:child_process'
import { once } from 'node:events'
import { startAiProxy } from '#dev/ai-proxy/server.ts'

/** What holds these words is answered with nothing. */
export const ANSWERED_AT_ONCE = 'Only the way there and back counts.'

export async function startService(): Promise<{ url: string; stop: () => void }> {
  const service = fork(import.meta.filename)
  const [url] = await once(service, 'message')
  return { url, stop: () => void service.kill() }
}

if (process.argv[1] === import.meta.filename) {
  const service = await startAiProxy({ port: 0 })
  service.disturb({ holding: ANSWERED_AT_ONCE, body: {} })
  process.send?.(service.url)
}
