/**
 * Shortens requests that are too long for their model, instead of letting the AI service reject them. The least
 * important content is removed first:
 *
 * - the text of the conversation, beginning with the longest text
 * - images, beginning with the last one
 * - instructions
 *
 * Counting tokens blocks the main process, which also serves the window. A text never has more tokens than bytes, so a
 * request with few enough bytes is sent without counting.
 */

import { getModelContextWindowTokens, getModelSafeContextTokens, MODEL_FOR } from '#shared/models.ts'
import { createLogger } from '../logging/logger.ts'
import type { ChatMessage, ChatTool } from './chat-types.ts'
import { countTextTokens, hasAtMostTokens, truncateTextTokens } from './token-count.ts'

const IMAGE_TOKENS = 2048
/** A shortened text is cut by this many more tokens, because the cut can change how its last characters are counted. */
const CUT_MARGIN_TOKENS = 16

const MAX_DECISION_INPUT_TOKENS = getModelSafeContextTokens(MODEL_FOR.decisions)

type JsonObject = Record<string, unknown>

/** The parts of a request that may be shortened or removed. */
interface RemovableContent {
  texts: TextField[]
  instructions: TextField[]
  /** Each function removes one image from the request. */
  images: (() => void)[]
}

interface TextField {
  object: JsonObject
  key: string
}

interface TokenCounter {
  /** Returns the number of tokens that the model's limit applies to. */
  count: () => number
  fits: (limit: number) => boolean
}

const log = createLogger('AIRequest')

export function countSerializedRequestTokens(value: unknown): number {
  const { text, imageTokens } = serializeForCounting(value)
  return countTextTokens(text) + imageTokens
}

export function countChatRequestTokens({ messages, tools }: { messages: ChatMessage[]; tools?: ChatTool[] }): number {
  return countSerializedRequestTokens({ messages, ...(tools?.length && { tools }) })
}

/** Returns whether the input is short enough to ask each of these questions about it. */
export function fitsDecisionInput(input: string, questions: readonly unknown[]): boolean {
  return createDecisionTokenCounter({ input, questions }).fits(MAX_DECISION_INPUT_TOKENS)
}

/** Returns the request body to send. It is the unchanged `body` if that is short enough for the model. */
export function fitTinfoilRequestBody(post: { path: string; model: string; body: string; requestId?: string }): string {
  const { model, body, requestId } = post
  const endpoint = post.path.replace(/^\/+/, '')
  const contextWindowTokens = getModelContextWindowTokens(model)
  const safeTokens = getModelSafeContextTokens(model)
  const request: unknown = JSON.parse(body)
  if (!isJsonObject(request)) throw new Error('Tinfoil request body must be a JSON object')

  const truncation = shortenRequest(endpoint, request, safeTokens, contextWindowTokens)
  if (!truncation) return body
  log.warn('ai.context.truncated', { model, endpoint, requestId, ...truncation, contextWindowTokens })
  return JSON.stringify(request)
}

/** Shortens the request in place. Returns null if it was short enough already. */
function shortenRequest(endpoint: string, request: JsonObject, safeTokens: number, contextWindowTokens: number) {
  switch (endpoint) {
    case 'v1/embeddings':
      return fitEmbeddingInputs(request, safeTokens)
    case 'v1/decisions':
      return shortenToLimit(createDecisionTokenCounter(request), findDecisionContent(request), safeTokens)
    case 'v1/chat/completions':
    case 'v1/responses': {
      const outputLimit = request.max_completion_tokens ?? request.max_output_tokens ?? request.max_tokens
      const remainingTokens = Number.isFinite(outputLimit)
        ? contextWindowTokens - Math.ceil(outputLimit as number)
        : safeTokens
      return shortenToLimit(
        createChatTokenCounter(request),
        findChatContent(request),
        Math.min(safeTokens, remainingTokens),
      )
    }
    default:
      throw new Error('No Tinfoil context handling is configured for this endpoint')
  }
}

function shortenToLimit(
  { count, fits }: TokenCounter,
  { texts, instructions, images }: RemovableContent,
  inputTokenLimit: number,
) {
  if (fits(inputTokenLimit)) return null
  const beforeTokens = count()
  let afterTokens = fitText(texts, count, beforeTokens, inputTokenLimit)
  while (afterTokens > inputTokenLimit && images.length > 0) {
    images.pop()?.()
    afterTokens = count()
  }
  afterTokens = fitText(instructions, count, afterTokens, inputTokenLimit)
  if (afterTokens > inputTokenLimit) {
    throw new Error('Tinfoil request structure exceeds the model context budget after truncating content')
  }
  return { beforeTokens, afterTokens, inputTokenLimit }
}

/**
 * Shortens the texts until the request fits. The longest text is cut first, by as much as is needed, and then the next.
 * A long chat has thousands of texts, so each is counted only once.
 */
function fitText(texts: TextField[], count: () => number, startTokens: number, limit: number): number {
  let total = startTokens
  if (total <= limit) return total
  const sized = texts.map((text) => ({ ...text, tokens: countTextTokens(text.object[text.key] as string) }))
  while (total > limit) {
    const longestFirst = sized.filter(({ tokens }) => tokens > 0).sort((a, b) => b.tokens - a.tokens)
    if (longestFirst.length === 0) break
    let excess = total - limit + CUT_MARGIN_TOKENS
    for (const text of longestFirst) {
      const cut = truncateTextTokens(text.object[text.key] as string, Math.max(0, text.tokens - excess))
      const tokens = countTextTokens(cut)
      excess -= text.tokens - tokens
      text.tokens = tokens
      text.object[text.key] = cut
      if (excess <= 0) break
    }
    total = count()
  }
  return total
}

function createChatTokenCounter(request: JsonObject): TokenCounter {
  return {
    count: () => countSerializedRequestTokens(request),
    fits(limit) {
      const { text, imageTokens } = serializeForCounting(request)
      return hasAtMostTokens(text, limit - imageTokens)
    },
  }
}

/**
 * Counts the tokens of the input and the longest question. The model gets each question separately, together with the
 * whole input.
 */
function createDecisionTokenCounter(request: JsonObject): TokenCounter {
  const parts = () => [request.input, ...toArray(request.questions)].map((part) => JSON.stringify(part) ?? '')
  const largest = ([inputText = '', ...questionTexts]: string[], size: (text: string) => number) =>
    size(inputText) + Math.max(0, ...questionTexts.map(size))
  const count = () => largest(parts(), countTextTokens)
  return { count, fits: (limit) => largest(parts(), Buffer.byteLength) <= limit || count() <= limit }
}

function findDecisionContent(request: JsonObject): RemovableContent {
  const questionTexts = toArray(request.questions)
    .filter(isJsonObject)
    .flatMap((question) => [
      ...getTextFields(question, 'instructions'),
      ...[...toArray(question.choices), ...toArray(question.levels)]
        .filter(isJsonObject)
        .flatMap((option) => getTextFields(option, 'description', 'label')),
    ])
  return { texts: getTextFields(request, 'input'), instructions: questionTexts, images: [] }
}

function findChatContent(request: JsonObject): RemovableContent {
  const contents: RemovableContent = { texts: [], instructions: [], images: [] }
  for (const message of toArray(request.messages ?? request.input).filter(isJsonObject)) {
    const isInstruction = message.role === 'system' || message.role === 'developer'
    const own = isInstruction ? contents.instructions : contents.texts
    own.push(...getTextFields(message, 'content'))
    contents.texts.push(...getTextFields(message, 'reasoning_content', 'reasoning'))
    if (message.type === 'function_call_output') contents.texts.push(...getTextFields(message, 'output'))
    const parts = toArray(message.content)
    for (const part of parts.filter(isJsonObject)) {
      if (TEXT_PART_TYPES.has(part.type)) own.push(...getTextFields(part, 'text'))
      if (isImagePart(part)) contents.images.push(() => removeImage(parts, part))
    }
  }
  contents.texts.push(...getTextFields(request, 'input'))
  contents.instructions.push(...getTextFields(request, 'instructions'))
  return contents
}

function removeImage(parts: unknown[], image: JsonObject): void {
  parts.splice(parts.indexOf(image), 1)
  if (parts.length > 0) return
  const type = image.type === 'input_image' ? 'input_text' : 'text'
  parts.push({ type, text: '[Image omitted to fit context.]' })
}

/**
 * Cuts every input that is too long, without changing the others. An input is either a text or a list of token numbers.
 */
function fitEmbeddingInputs(request: JsonObject, inputTokenLimit: number) {
  const { input } = request
  const isOneItem = !Array.isArray(input) || input.every((element) => typeof element === 'number')
  const items: unknown[] = isOneItem ? [input] : input
  const fits = (item: unknown) =>
    typeof item === 'string' ? hasAtMostTokens(item, inputTokenLimit) : toArray(item).length <= inputTokenLimit
  if (items.every(fits)) return null
  const largest = () =>
    Math.max(...items.map((item) => (typeof item === 'string' ? countTextTokens(item) : toArray(item).length)))
  const beforeTokens = largest()
  items.forEach((item, index) => {
    if (typeof item === 'string') items[index] = truncateTextTokens(item, inputTokenLimit)
    else if (Array.isArray(item)) items[index] = item.slice(0, inputTokenLimit)
  })
  request.input = isOneItem ? items[0] : items
  return { beforeTokens, afterTokens: largest(), inputTokenLimit }
}

/**
 * Converts a request to the JSON text whose tokens are counted. Images count as a fixed number of tokens, so their data
 * is left out.
 */
function serializeForCounting(value: unknown): { text: string; imageTokens: number } {
  let imageCount = 0
  const text = JSON.stringify(value, (_key, part) => {
    if (!isJsonObject(part) || !isImagePart(part)) return part
    imageCount += 1
    return { ...part, image_url: '[image data]' }
  })
  return { text: text ?? '', imageTokens: imageCount * IMAGE_TOKENS }
}

const TEXT_PART_TYPES = new Set<unknown>(['text', 'input_text', 'output_text'])
const isImagePart = ({ type }: JsonObject) => type === 'image_url' || type === 'input_image'

function getTextFields(object: JsonObject, ...keys: string[]): TextField[] {
  return keys.filter((key) => typeof object[key] === 'string').map((key) => ({ object, key }))
}

const toArray = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
