/**
 * Makes a request fit its model before it is sent. What is too long loses its least important part instead of being refused:
 * first the text of the conversation, the longest piece first, then images, the latest first, and only then instructions.
 *
 * Counting takes time on the thread that serves the window, so what fits by its number of bytes is never counted.
 */

import { getModelContextWindowTokens, getModelSafeContextTokens, MODEL_FOR } from '#shared/models.ts'
import { createLogger } from '../logging/logger.ts'
import type { ChatMessage, ChatTool } from './chat-types.ts'
import { countTextTokens, hasAtMostTokens, truncateTextTokens } from './token-count.ts'

const IMAGE_TOKENS = 2048
/** Cutting a text can change how its end is counted. */
const CUT_MARGIN_TOKENS = 16

const MAX_DECISION_INPUT_TOKENS = getModelSafeContextTokens(MODEL_FOR.decisions)

type Fields = Record<string, unknown>

/** What a request holds that may be taken away. */
interface Contents {
  texts: Text[]
  instructions: Text[]
  /** Each takes its image out of the request. */
  images: (() => void)[]
}

interface Text {
  holder: Fields
  key: string
}

interface Measure {
  /** How many tokens count against the limit. */
  count: () => number
  fits: (limit: number) => boolean
}

const log = createLogger('AIRequest')

export function countSerializedRequestTokens(value: unknown): number {
  const { text, imageTokens } = serialize(value)
  return countTextTokens(text) + imageTokens
}

export function countChatRequestTokens({ messages, tools }: { messages: ChatMessage[]; tools?: ChatTool[] }): number {
  return countSerializedRequestTokens({ messages, ...(tools?.length && { tools }) })
}

/** Whether each of these questions can be asked about this input. */
export function fitsDecisionInput(input: string, questions: readonly unknown[]): boolean {
  return measureDecisions({ input, questions }).fits(MAX_DECISION_INPUT_TOKENS)
}

/** Answers the body to send: the very same text when it fits. */
export function fitTinfoilRequestBody(post: { path: string; model: string; body: string; requestId?: string }): string {
  const { model, body, requestId } = post
  const endpoint = post.path.replace(/^\/+/, '')
  const contextWindowTokens = getModelContextWindowTokens(model)
  const safeTokens = getModelSafeContextTokens(model)
  const request: unknown = JSON.parse(body)
  if (!isFields(request)) throw new Error('Tinfoil request body must be a JSON object')

  const fitted = fit(endpoint, request, safeTokens, contextWindowTokens)
  if (!fitted) return body
  log.warn('ai.context.truncated', { model, endpoint, requestId, ...fitted, contextWindowTokens })
  return JSON.stringify(request)
}

/** Null when nothing had to go. */
function fit(endpoint: string, request: Fields, safeTokens: number, contextWindowTokens: number) {
  switch (endpoint) {
    case 'v1/embeddings':
      return fitEmbeddingInputs(request, safeTokens)
    case 'v1/decisions':
      return fitContents(measureDecisions(request), decisionContents(request), safeTokens)
    case 'v1/chat/completions':
    case 'v1/responses': {
      const answer = request.max_completion_tokens ?? request.max_output_tokens ?? request.max_tokens
      const room = Number.isFinite(answer) ? contextWindowTokens - Math.ceil(answer as number) : safeTokens
      return fitContents(measureWhole(request), chatContents(request), Math.min(safeTokens, room))
    }
    default:
      throw new Error('No Tinfoil context handling is configured for this endpoint')
  }
}

function fitContents({ count, fits }: Measure, { texts, instructions, images }: Contents, inputTokenLimit: number) {
  if (fits(inputTokenLimit)) return null
  const beforeTokens = count()
  let afterTokens = shorten(texts, count, beforeTokens, inputTokenLimit)
  while (afterTokens > inputTokenLimit && images.length > 0) {
    images.pop()?.()
    afterTokens = count()
  }
  afterTokens = shorten(instructions, count, afterTokens, inputTokenLimit)
  if (afterTokens > inputTokenLimit) {
    throw new Error('Tinfoil request structure exceeds the model context budget after truncating content')
  }
  return { beforeTokens, afterTokens, inputTokenLimit }
}

/** Cuts the longest text by all that is too much, then the next. A long chat has thousands, so each is counted only once. */
function shorten(texts: Text[], count: () => number, startTokens: number, limit: number): number {
  let total = startTokens
  if (total <= limit) return total
  const sized = texts.map((text) => ({ ...text, tokens: countTextTokens(text.holder[text.key] as string) }))
  while (total > limit) {
    const longestFirst = sized.filter(({ tokens }) => tokens > 0).sort((a, b) => b.tokens - a.tokens)
    if (longestFirst.length === 0) break
    let excess = total - limit + CUT_MARGIN_TOKENS
    for (const text of longestFirst) {
      const cut = truncateTextTokens(text.holder[text.key] as string, Math.max(0, text.tokens - excess))
      const tokens = countTextTokens(cut)
      excess -= text.tokens - tokens
      text.tokens = tokens
      text.holder[text.key] = cut
      if (excess <= 0) break
    }
    total = count()
  }
  return total
}

function measureWhole(request: Fields): Measure {
  return {
    count: () => countSerializedRequestTokens(request),
    fits(limit) {
      const { text, imageTokens } = serialize(request)
      return hasAtMostTokens(text, limit - imageTokens)
    },
  }
}

/** Each question is put by itself, together with the whole input. */
function measureDecisions(request: Fields): Measure {
  const parts = () => [request.input, ...asList(request.questions)].map((part) => JSON.stringify(part) ?? '')
  const largest = ([inputText = '', ...questionTexts]: string[], size: (text: string) => number) =>
    size(inputText) + Math.max(0, ...questionTexts.map(size))
  const count = () => largest(parts(), countTextTokens)
  return { count, fits: (limit) => largest(parts(), Buffer.byteLength) <= limit || count() <= limit }
}

function decisionContents(request: Fields): Contents {
  const wordings = asList(request.questions)
    .filter(isFields)
    .flatMap((question) => [
      ...textsOf(question, 'instructions'),
      ...[...asList(question.choices), ...asList(question.levels)]
        .filter(isFields)
        .flatMap((option) => textsOf(option, 'description', 'label')),
    ])
  return { texts: textsOf(request, 'input'), instructions: wordings, images: [] }
}

function chatContents(request: Fields): Contents {
  const contents: Contents = { texts: [], instructions: [], images: [] }
  for (const message of asList(request.messages ?? request.input).filter(isFields)) {
    const isInstruction = message.role === 'system' || message.role === 'developer'
    const own = isInstruction ? contents.instructions : contents.texts
    own.push(...textsOf(message, 'content'))
    contents.texts.push(...textsOf(message, 'reasoning_content', 'reasoning'))
    if (message.type === 'function_call_output') contents.texts.push(...textsOf(message, 'output'))
    const parts = asList(message.content)
    for (const part of parts.filter(isFields)) {
      if (TEXT_PARTS.has(part.type)) own.push(...textsOf(part, 'text'))
      if (isImage(part)) contents.images.push(() => removeImage(parts, part))
    }
  }
  contents.texts.push(...textsOf(request, 'input'))
  contents.instructions.push(...textsOf(request, 'instructions'))
  return contents
}

function removeImage(parts: unknown[], image: Fields): void {
  parts.splice(parts.indexOf(image), 1)
  if (parts.length > 0) return
  const type = image.type === 'input_image' ? 'input_text' : 'text'
  parts.push({ type, text: '[Image omitted to fit context.]' })
}

/** Texts are cut one by one; a list of numbers is one text in tokens already. */
function fitEmbeddingInputs(request: Fields, inputTokenLimit: number) {
  const { input } = request
  const isOneItem = !Array.isArray(input) || input.every((element) => typeof element === 'number')
  const items: unknown[] = isOneItem ? [input] : input
  const fits = (item: unknown) =>
    typeof item === 'string' ? hasAtMostTokens(item, inputTokenLimit) : asList(item).length <= inputTokenLimit
  if (items.every(fits)) return null
  const largest = () =>
    Math.max(...items.map((item) => (typeof item === 'string' ? countTextTokens(item) : asList(item).length)))
  const beforeTokens = largest()
  items.forEach((item, index) => {
    if (typeof item === 'string') items[index] = truncateTextTokens(item, inputTokenLimit)
    else if (Array.isArray(item)) items[index] = item.slice(0, inputTokenLimit)
  })
  request.input = isOneItem ? items[0] : items
  return { beforeTokens, afterTokens: largest(), inputTokenLimit }
}

/** The request as it counts: an image by its allowance, whatever its data weighs. */
function serialize(value: unknown): { text: string; imageTokens: number } {
  let images = 0
  const text = JSON.stringify(value, (_key, part) => {
    if (!isFields(part) || !isImage(part)) return part
    images += 1
    return { ...part, image_url: '[image data]' }
  })
  return { text: text ?? '', imageTokens: images * IMAGE_TOKENS }
}

const TEXT_PARTS = new Set<unknown>(['text', 'input_text', 'output_text'])
const isImage = ({ type }: Fields) => type === 'image_url' || type === 'input_image'

function textsOf(holder: Fields, ...keys: string[]): Text[] {
  return keys.filter((key) => typeof holder[key] === 'string').map((key) => ({ holder, key }))
}

const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

function isFields(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
