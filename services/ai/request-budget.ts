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
import { countTextTokens, getTokenUpperBound, hasAtMostTokens, truncateTextTokens } from './token-count.ts'

const IMAGE_TOKENS = 2048
/**
 * A text that is too long is shortened by this many extra tokens, because a cut can change how its last characters are
 * counted.
 */
const CUT_MARGIN_TOKENS = 16

const MAX_DECISION_INPUT_TOKENS = getModelSafeContextTokens(MODEL_FOR.decisions)

type JsonObject = Record<string, unknown>

/** The parts of a request that may be shortened or removed. */
interface RemovableContent {
  texts: TextField[]
  instructions: TextField[]
  /** Each function removes one image from the request. */
  imageRemovers: (() => void)[]
}

/** A text in the request. It is the value of `object[key]`. */
interface TextField {
  object: JsonObject
  key: string
}

interface TokenCounter {
  /** Returns how many tokens count towards the model's limit. */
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

/**
 * Returns whether the input and the longest of these questions together are short enough for the model. The model gets
 * each question separately.
 */
export function fitsDecisionInput(input: string, questions: readonly unknown[]): boolean {
  return createDecisionTokenCounter({ input, questions }).fits(MAX_DECISION_INPUT_TOKENS)
}

/** Returns the body of the request, shortened if it is too long for the model. */
export function fitTinfoilRequestBody(options: {
  path: string
  model: string
  body: string
  requestId?: string
}): string {
  const { path, model, body, requestId } = options
  const endpoint = path.replace(/^\/+/, '')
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
      return shortenEmbeddingInputs(request, safeTokens)
    case 'v1/decisions':
      return shortenToLimit(createDecisionTokenCounter(request), getRemovableDecisionContent(request), safeTokens)
    case 'v1/chat/completions':
    case 'v1/responses': {
      const tokensBesidesOutput = contextWindowTokens - getMaxOutputTokens(request)
      const limit = Math.min(safeTokens, tokensBesidesOutput)
      return shortenToLimit(createChatTokenCounter(request), getRemovableChatContent(request), limit)
    }
    default:
      throw new Error('No Tinfoil context handling is configured for this endpoint')
  }
}

/** Returns the maximum length of the response in tokens, or 0 if the request doesn't limit it. */
function getMaxOutputTokens(request: JsonObject): number {
  const maxTokens = request.max_completion_tokens ?? request.max_output_tokens ?? request.max_tokens
  return Number.isFinite(maxTokens) ? Math.ceil(maxTokens as number) : 0
}

function shortenToLimit(
  { count, fits }: TokenCounter,
  { texts, instructions, imageRemovers }: RemovableContent,
  inputTokenLimit: number,
) {
  if (fits(inputTokenLimit)) return null
  const beforeTokens = count()
  let afterTokens = fitText(texts, count, beforeTokens, inputTokenLimit)
  while (afterTokens > inputTokenLimit && imageRemovers.length > 0) {
    const removeLastImage = imageRemovers.pop()
    removeLastImage?.()
    afterTokens = count()
  }
  afterTokens = fitText(instructions, count, afterTokens, inputTokenLimit)
  if (afterTokens > inputTokenLimit) {
    throw new Error('Tinfoil request structure exceeds the model context budget after truncating content')
  }
  return { beforeTokens, afterTokens, inputTokenLimit }
}

interface MeasuredText extends TextField {
  tokens: number
}

/**
 * Shortens the texts until the request fits, and returns its number of tokens. A long chat has thousands of texts, so
 * each is counted only once.
 */
function fitText(texts: TextField[], countTokens: () => number, startTokens: number, limit: number): number {
  if (startTokens <= limit) return startTokens
  const measuredTexts = texts.map((text) => ({ ...text, tokens: countTextTokens(text.object[text.key] as string) }))
  let totalTokens = startTokens
  while (totalTokens > limit) {
    const remainingTexts = measuredTexts.filter(({ tokens }) => tokens > 0)
    if (remainingTexts.length === 0) break
    cutLongestTexts(remainingTexts, totalTokens - limit + CUT_MARGIN_TOKENS)
    totalTokens = countTokens()
  }
  return totalTokens
}

/** Removes `tokensToRemove` tokens. The longest text is cut first, and the next one only if that isn't enough. */
function cutLongestTexts(texts: MeasuredText[], tokensToRemove: number): void {
  const longestFirst = texts.toSorted((a, b) => b.tokens - a.tokens)
  let excessTokens = tokensToRemove
  for (const text of longestFirst) {
    if (excessTokens <= 0) return
    excessTokens -= removeTokens(text, excessTokens)
  }
}

/** Cuts up to `count` tokens from the end of the text. Returns how many were removed. */
function removeTokens(text: MeasuredText, count: number): number {
  const { object, key, tokens: tokensBefore } = text
  const shortened = truncateTextTokens(object[key] as string, Math.max(0, tokensBefore - count))
  object[key] = shortened
  text.tokens = countTextTokens(shortened)
  return tokensBefore - text.tokens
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
  const countWith = (countTokensOf: (text: string) => number) => {
    const inputTokens = countTokensOf(toJson(request.input))
    const questionTokens = arrayOrEmpty(request.questions).map((question) => countTokensOf(toJson(question)))
    return inputTokens + Math.max(0, ...questionTokens)
  }
  const count = () => countWith(countTextTokens)
  const getUpperBound = () => countWith(getTokenUpperBound)
  return { count, fits: (limit) => getUpperBound() <= limit || count() <= limit }
}

function getRemovableDecisionContent(request: JsonObject): RemovableContent {
  const instructions: TextField[] = []
  for (const question of arrayOrEmpty(request.questions).filter(isJsonObject)) {
    instructions.push(...getTextFields(question, 'instructions'))
    const options = [...arrayOrEmpty(question.choices), ...arrayOrEmpty(question.levels)]
    for (const option of options.filter(isJsonObject)) {
      instructions.push(...getTextFields(option, 'description', 'label'))
    }
  }
  return { texts: getTextFields(request, 'input'), instructions, imageRemovers: [] }
}

function getRemovableChatContent(request: JsonObject): RemovableContent {
  const { texts, instructions, imageRemovers } = messageFields(arrayOrEmpty(request.messages ?? request.input))
  return {
    texts: [...texts, ...getTextFields(request, 'input')],
    instructions: [...instructions, ...getTextFields(request, 'instructions')],
    imageRemovers,
  }
}

function messageFields(messages: unknown[]): RemovableContent {
  const texts: TextField[] = []
  const instructions: TextField[] = []
  const imageRemovers: (() => void)[] = []
  for (const message of messages.filter(isJsonObject)) {
    const isInstruction = message.role === 'system' || message.role === 'developer'
    const contentFields = isInstruction ? instructions : texts
    contentFields.push(...getTextFields(message, 'content'))
    texts.push(...getTextFields(message, 'reasoning_content', 'reasoning'))
    if (message.type === 'function_call_output') texts.push(...getTextFields(message, 'output'))
    const parts = arrayOrEmpty(message.content)
    contentFields.push(...getPartTexts(parts))
    imageRemovers.push(...createImageRemovers(parts))
  }
  return { texts, instructions, imageRemovers }
}

function getPartTexts(parts: unknown[]): TextField[] {
  const textParts = parts.filter(isJsonObject).filter(({ type }) => TEXT_PART_TYPES.has(type))
  return textParts.flatMap((part) => getTextFields(part, 'text'))
}

function createImageRemovers(parts: unknown[]): (() => void)[] {
  const images = parts.filter(isJsonObject).filter(isImagePart)
  return images.map((image) => () => removeImage(parts, image))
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
function shortenEmbeddingInputs(request: JsonObject, inputTokenLimit: number) {
  const { input } = request
  const isTokenList = Array.isArray(input) && input.every((element) => typeof element === 'number')
  const isSingleInput = isTokenList || !Array.isArray(input)
  const inputs: unknown[] = isSingleInput ? [input] : input
  if (inputs.every((item) => fitsEmbeddingModel(item, inputTokenLimit))) return null
  const shortened = inputs.map((item) => truncateEmbeddingInput(item, inputTokenLimit))
  request.input = isSingleInput ? shortened[0] : shortened
  return {
    beforeTokens: countLongestInputTokens(inputs),
    afterTokens: countLongestInputTokens(shortened),
    inputTokenLimit,
  }
}

function countLongestInputTokens(inputs: unknown[]): number {
  const sizes = inputs.map((input) => (typeof input === 'string' ? countTextTokens(input) : arrayOrEmpty(input).length))
  return Math.max(...sizes)
}

const fitsEmbeddingModel = (input: unknown, limit: number) =>
  typeof input === 'string' ? hasAtMostTokens(input, limit) : arrayOrEmpty(input).length <= limit

function truncateEmbeddingInput(input: unknown, limit: number): unknown {
  if (typeof input === 'string') return truncateTextTokens(input, limit)
  return Array.isArray(input) ? input.slice(0, limit) : input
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

const toJson = (value: unknown) => JSON.stringify(value) ?? ''

const arrayOrEmpty = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

function isJsonObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
