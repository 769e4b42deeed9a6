import { evaluateDecisions } from '#services/ai/decisions.ts'
import { fitTinfoilRequestBody } from '#services/ai/request-budget.ts'
import { postToTinfoilProxy, TINFOIL_PROXY_PATHS } from '#services/ai/transport.ts'
import { configureLogger } from '#services/logging/logger.ts'
import { THREAD_IDENTITY_GUIDANCE } from '#shared/thread-identity.ts'
import { EMPTY_RESPONSE_MARKER, startAiService } from './ai-service.ts'
import { type Measurement, measureAsync, median, medianTime } from './measurement.ts'

export async function measure(): Promise<Measurement[]> {
  configureLogger({ consoleLevel: 'silent', fileLogging: false })
  const service = await startAiService()
  try {
    return [
      ...measureFittingRequests(),
      ...(await measureRequests(service.url)),
      ...(await measureDecisions(service.url)),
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

function measureFittingRequests(): Measurement[] {
  const fit = (model: string, body: string) =>
    medianTime(() => fitTinfoilRequestBody({ path: TINFOIL_PROXY_PATHS.CHAT_COMPLETIONS, model, body }), { runs: 5 })
  return [
    {
      what: 'check whether a chat of 500 KB fits',
      ms: fit('deepseek-v4-1-flash', createChatBody(createTextPart(5e5))),
      budget: 5,
    },
    {
      what: 'shorten a chat of 2 MB',
      ms: fit('kimi-k3-1-pro', createChatBody(createTextPart(1e6), createTextPart(1e6))),
      budget: 3000,
    },
  ]
}

async function measureRequests(proxyUrl: string): Promise<Measurement[]> {
  const measurements: Measurement[] = []
  for (const [what, content, budget, blockedBudget] of [
    ['20 KB', createTextPart(2e4), 15, 50],
    ['500 KB', createTextPart(5e5), 60, 50],
    ['an image of 1 MB', createImagePart(7.5e5), 60, 50],
    ['an image of 5 MiB', createImagePart(5 * 2 ** 20), 1000, 130],
  ] as const) {
    const body = createChatBody(createTextPart(0), { type: 'text', text: EMPTY_RESPONSE_MARKER }, content)
    const runs: { ms: number; blockedMs: number }[] = []
    for (let run = 0; run < 41; run += 1) {
      runs.push(
        await measureAsync(async () => {
          const model = 'deepseek-v4-1-flash'
          const path = TINFOIL_PROXY_PATHS.CHAT_COMPLETIONS
          const response = await postToTinfoilProxy({ path, model, body, accessToken: 'any', proxyUrl })
          await response.text()
        }),
      )
    }
    measurements.push({ what: `send ${what} and get the response`, ms: median(runs.map(({ ms }) => ms)), budget })
    measurements.push({
      what: '  blocks the main process for',
      ms: median(runs.map(({ blockedMs }) => blockedMs)),
      budget: blockedBudget,
    })
  }
  return measurements
}

/** Measures the longest and most frequent request of the analysis: which of these threads a moment is about. */
async function measureDecisions(proxyUrl: string): Promise<Measurement[]> {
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
  const runs: number[] = []
  for (let run = 0; run < 15; run += 1) {
    const options = { model: 'decision-small', accessToken: 'any', proxyUrl } as const
    runs.push((await measureAsync(() => evaluateDecisions(input, questions, options))).ms)
  }
  return [{ what: 'decide about 64 threads', ms: median(runs), budget: 50 }]
}
