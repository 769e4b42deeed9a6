import { evaluateDecisions } from '#services/ai/decisions.ts'
import { fitTinfoilRequestBody } from '#services/ai/request-budget.ts'
import { postToTinfoilProxy, TINFOIL_PROXY_PATHS } from '#services/ai/transport.ts'
import { configureLogger } from '#services/logging/logger.ts'
import { THREAD_IDENTITY_GUIDANCE } from '#shared/thread-identity.ts'
import { ANSWERED_AT_ONCE, startService } from './ai-service.ts'
import { type Figure, median, time, watched } from './figures.ts'

export async function figures(): Promise<Figure[]> {
  configureLogger({ consoleLevel: 'silent', fileLogging: false })
  const service = await startService()
  try {
    return [...fitting(), ...(await asking(service.url)), ...(await judging(service.url))]
  } finally {
    service.stop()
  }
}

const text = (bytes: number) => 'We walked along the river until it was dark. '.repeat(bytes / 45)
const chat = (...parts: object[]) => JSON.stringify({ messages: [{ role: 'user', content: parts }] })
const words = (bytes: number) => ({ type: 'text', text: text(bytes) })
const picture = (bytes: number) => ({
  type: 'image_url',
  image_url: { url: `data:image/jpeg;base64,${Buffer.alloc(bytes, 'picture').toString('base64')}` },
})

function fitting(): Figure[] {
  const fit = (model: string, body: string) =>
    time(() => fitTinfoilRequestBody({ path: TINFOIL_PROXY_PATHS.CHAT_COMPLETIONS, model, body }), { runs: 5 })
  return [
    { what: 'fit 500 KB for the default chat model', ms: fit('deepseek-v4-1-flash', chat(words(5e5))), budget: 5 },
    { what: 'cut a chat of 2 MB to fit', ms: fit('kimi-k3-1-pro', chat(words(1e6), words(1e6))), budget: 3000 },
  ]
}

async function asking(proxyUrl: string): Promise<Figure[]> {
  const figures: Figure[] = []
  for (const [what, content, budget, heldBudget] of [
    ['20 KB', words(2e4), 15, 50],
    ['500 KB', words(5e5), 60, 50],
    ['a picture of 1 MB', picture(7.5e5), 60, 50],
    ['a picture of 5 MiB', picture(5 * 2 ** 20), 1000, 130],
  ] as const) {
    const body = chat(words(0), { type: 'text', text: ANSWERED_AT_ONCE }, content)
    const runs: { ms: number; held: number }[] = []
    for (let run = 0; run < 41; run += 1) {
      runs.push(
        await watched(async () => {
          const model = 'deepseek-v4-1-flash'
          const path = TINFOIL_PROXY_PATHS.CHAT_COMPLETIONS
          const answer = await postToTinfoilProxy({ path, model, body, accessToken: 'any', proxyUrl })
          await answer.text()
        }),
      )
    }
    figures.push({ what: `send ${what} and be answered`, ms: median(runs.map(({ ms }) => ms)), budget })
    figures.push({ what: '  the program is held for', ms: median(runs.map(({ held }) => held)), budget: heldBudget })
  }
  return figures
}

/** Does a moment speak of these threads? The longest request that analysis makes, and the one it makes most often. */
async function judging(proxyUrl: string): Promise<Figure[]> {
  const existing_threads = Array.from({ length: 64 }, (_, index) => ({
    id: `thread-${index}`,
    name: `Friend ${index}`,
    type: 'RELATIONSHIP',
    summary: text(1600),
  }))
  const moment = { name: 'A walk', summary: 'You walked along the river.', description: text(2000) }
  const input = JSON.stringify({ thread_identity_rules: THREAD_IDENTITY_GUIDANCE, existing_threads, moment })
  const questions = existing_threads.map(({ id }, index) => ({
    name: `T${index + 1}`,
    type: 'predicate' as const,
    instructions: `Does the moment refer to the thread ${id}?`,
  }))
  const runs: number[] = []
  for (let run = 0; run < 15; run += 1) {
    const options = { model: 'decision-small', accessToken: 'any', proxyUrl } as const
    runs.push((await watched(() => evaluateDecisions(input, questions, options))).ms)
  }
  return [{ what: '64 questions about a full input', ms: median(runs), budget: 50 }]
}
