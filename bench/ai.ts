import { evaluateDecisions } from '#services/ai/decisions.ts'
import { fitTinfoilRequestBody } from '#services/ai/request-budget.ts'
import { postToTinfoilProxy, TINFOIL_PROXY_PATHS } from '#services/ai/transport.ts'
import { configureLogger } from '#services/logging/logger.ts'
import { THREAD_IDENTITY_GUIDANCE } from '#shared/thread-identity.ts'
import { EMPTY_RESPONSE_MARKER, startAiService } from './ai-service.ts'
import { type Measurement, measureAsync, medianTime } from './measurement.ts'

export async function measureAiRequests(): Promise<Measurement[]> {
  configureLogger({ consoleLevel: 'silent', fileLogging: false })
  const service = await startAiService()
  try {
    return [
      ...measureShorteningRequests(),
      ...(await measureSendingRequests(service.url)),
      await measureDecisions(service.url),
    ]
  } finally {
    service.stop()
  }
}

const createText = (bytes: number) => 'We walked along the river until it was dark. '.repeat(bytes / 45)
const createChatBody = (...parts: object[]) => JSON.stringify({ messages: [{ role: 'user', content: parts }] })
const createTextPart = (bytes: number) => ({ type: 'text', text: createText(bytes) })
const createImagePart = (bytes: number) => ({
  type: 'image_url',
  image_url: { url: `data:image/jpeg;base64,${Buffer.alloc(bytes, 'picture').toString('base64')}` },
})

/** Measures how long it takes to check the length of a request, and to shorten it if it is too long for the model. */
function measureShorteningRequests(): Measurement[] {
  const path = TINFOIL_PROXY_PATHS.CHAT_COMPLETIONS
  const shortChat = createChatBody(createTextPart(5e5))
  const longChat = createChatBody(createTextPart(1e6), createTextPart(1e6))
  const fitShortChat = () => fitTinfoilRequestBody({ path, model: 'deepseek-v4-1-flash', body: shortChat })
  const fitLongChat = () => fitTinfoilRequestBody({ path, model: 'kimi-k3-1-pro', body: longChat })
  return [
    { what: 'check whether a chat of 500 KB fits', ms: medianTime(fitShortChat, { runs: 5 }), budget: 5 },
    { what: 'shorten a chat of 2 MB', ms: medianTime(fitLongChat, { runs: 5 }), budget: 3000 },
  ]
}

async function measureSendingRequests(proxyUrl: string): Promise<Measurement[]> {
  const measurements: Measurement[] = []
  for (const [what, content, budget, blockedBudget] of [
    ['20 KB', createTextPart(2e4), 15, 50],
    ['500 KB', createTextPart(5e5), 60, 50],
    ['an image of 1 MB', createImagePart(7.5e5), 60, 50],
    ['an image of 5 MiB', createImagePart(5 * 2 ** 20), 1000, 130],
  ] as const) {
    const body = createChatBody(createTextPart(0), { type: 'text', text: EMPTY_RESPONSE_MARKER }, content)
    const { ms, blockedMs } = await measureAsync(() => sendChat(body, proxyUrl), { runs: 41 })
    measurements.push({ what: `send ${what} and get the response`, ms, budget })
    measurements.push({ what: '  blocks the main process for', ms: blockedMs, budget: blockedBudget })
  }
  return measurements
}

async function sendChat(body: string, proxyUrl: string): Promise<void> {
  const path = TINFOIL_PROXY_PATHS.CHAT_COMPLETIONS
  const model = 'deepseek-v4-1-flash'
  const response = await postToTinfoilProxy({ path, model, body, accessToken: 'any', proxyUrl })
  await response.text()
}

/** Measures the longest and most frequent request of the analysis. It asks which of 64 threads a moment is about. */
async function measureDecisions(proxyUrl: string): Promise<Measurement> {
  const existing_threads = Array.from({ length: 64 }, (_, index) => ({
    id: `thread-${index}`,
    name: `Friend ${index}`,
    type: 'RELATIONSHIP',
    summary: createText(1600),
  }))
  const moment = { name: 'A walk', summary: 'You walked along the river.', description: createText(2000) }
  const input = JSON.stringify({ thread_identity_rules: THREAD_IDENTITY_GUIDANCE, existing_threads, moment })
  const questions = existing_threads.map(({ id }, index) => ({
    name: `T${index + 1}`,
    type: 'predicate' as const,
    instructions: `Does the moment refer to the thread ${id}?`,
  }))
  const options = { model: 'decision-small', accessToken: 'any', proxyUrl } as const
  const { ms } = await measureAsync(() => evaluateDecisions(input, questions, options), { runs: 15 })
  return { what: 'decide about 64 threads', ms, budget: 50 }
}
