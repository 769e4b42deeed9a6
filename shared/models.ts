/**
 * Lists the AI models that the program uses, and the length of their context windows. Models that the user can choose
 * for reflections also have a list of reasoning efforts. The keys of `MODELS` are the ids that the AI service uses.
 */

export const REFLECT_REASONING_EFFORT_VALUES = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const
export type ReflectReasoningEffort = (typeof REFLECT_REASONING_EFFORT_VALUES)[number]

export interface ReasoningEffortOption {
  value: ReflectReasoningEffort
  label: string
}

export interface ModelConfig {
  contextWindowTokens: number
  /**
   * The maximum number of tokens that the AI service accepts, if it is lower than the context window. For embedding
   * models, it applies to each text. For decision models, which answer questions about a text, it applies to the text
   * together with one question.
   */
  inputTokenLimit?: number
  /** Whether the user can choose this model for reflections. */
  reflectModel: boolean
  label?: string
  description?: string
  provider?: 'tinfoil'
  /** The reasoning efforts that the user can choose, in the order of the menu. */
  reasoningEfforts?: readonly ReasoningEffortOption[]
}

const LOW: ReasoningEffortOption = { value: 'low', label: 'Low' }
const HIGH: ReasoningEffortOption = { value: 'high', label: 'High' }
const EXTRA_HIGH: ReasoningEffortOption = { value: 'xhigh', label: 'Extra High' }
const MAXIMUM: ReasoningEffortOption = { value: 'max', label: 'Maximum' }

const DECISIONS: ModelConfig = { contextWindowTokens: 32_768, inputTokenLimit: 31_000, reflectModel: false }

export const MODELS = {
  'decision-small': DECISIONS,
  'decision-medium': DECISIONS,
  'decision-large': DECISIONS,
  'nomic-embed-text': { contextWindowTokens: 8192, inputTokenLimit: 6963, reflectModel: false },
  'gemma4-31b': { contextWindowTokens: 262_144, reflectModel: false, label: 'Gemma 4', provider: 'tinfoil' },
  'glm-5-3': { contextWindowTokens: 1_048_576, reflectModel: false, label: 'GLM-5.3', provider: 'tinfoil' },
  'kimi-k3-1-pro': {
    contextWindowTokens: 262_144,
    reflectModel: true,
    label: 'Kimi K3.1 Pro',
    description: 'Frontier reasoning and long context',
    provider: 'tinfoil',
    reasoningEfforts: [LOW, HIGH, MAXIMUM],
  },
  'deepseek-v4-1-flash': {
    contextWindowTokens: 1_048_576,
    reflectModel: true,
    label: 'DeepSeek V4.1 Flash',
    description: 'Fast reasoning with very long context',
    provider: 'tinfoil',
    reasoningEfforts: [LOW, HIGH, EXTRA_HIGH, MAXIMUM],
  },
  'gpt-oss-120b': { contextWindowTokens: 131_072, reflectModel: false, provider: 'tinfoil' },
} satisfies Record<string, ModelConfig>

export type ModelId = keyof typeof MODELS

/** The model for each task. Only the model that replies in reflections isn't listed, because the user chooses it. */
export const MODEL_FOR = {
  decisions: 'decision-small',
  extraction: 'deepseek-v4-1-flash',
  threadDiscovery: 'deepseek-v4-1-flash',
  imageMatching: 'deepseek-v4-1-flash',
  enrichment: 'gemma4-31b',
  threadProfiles: 'gemma4-31b',
  chapters: 'deepseek-v4-1-flash',
  reflectionSummaries: 'gpt-oss-120b',
  reflectionTitles: 'gpt-oss-120b',
  searchVectors: 'nomic-embed-text',
} as const satisfies Record<string, ModelId>

/** The models that the user can choose for reflections, in the order of the menu. */
export const REFLECT_MODEL_VALUES = ['deepseek-v4-1-flash', 'kimi-k3-1-pro'] as const
export type ReflectModel = (typeof REFLECT_MODEL_VALUES)[number]

export const TINFOIL_REFLECT_MODELS = REFLECT_MODEL_VALUES.map((slug) => {
  const { label, description } = MODELS[slug]
  return { slug, label, description }
})

export const DEFAULT_REFLECT_MODEL: ReflectModel = 'deepseek-v4-1-flash'
export const DEFAULT_REFLECT_REASONING_EFFORT: ReflectReasoningEffort = 'high'

/** The part of the context window that a request may fill. */
export const CONTEXT_COMPACTION_RATIO = 0.85
/** Tokens that always stay free for the reply. */
export const CONTEXT_OUTPUT_RESERVE_TOKENS = 48_000
/** The part of the context window that the messages of a reflection may fill. */
export const REFLECT_INPUT_WINDOW_SHARE = 0.1

export function getModelConfig(model: string): ModelConfig | undefined {
  return Object.hasOwn(MODELS, model) ? MODELS[model as ModelId] : undefined
}

export function getModelContextWindowTokens(model: string): number {
  return requireModelConfig(model).contextWindowTokens
}

/** Returns the maximum length of a request to the model, in tokens. */
export function getModelSafeContextTokens(model: string): number {
  const { contextWindowTokens, inputTokenLimit } = requireModelConfig(model)
  if (inputTokenLimit !== undefined) return inputTokenLimit
  const safeShare = Math.floor(contextWindowTokens * CONTEXT_COMPACTION_RATIO)
  const windowWithoutReply = contextWindowTokens - CONTEXT_OUTPUT_RESERVE_TOKENS
  return Math.min(safeShare, windowWithoutReply)
}

export function getReflectInputBudget(model: string): number {
  return Math.floor(getModelContextWindowTokens(model) * REFLECT_INPUT_WINDOW_SHARE)
}

export const getDefaultReflectModel = () => DEFAULT_REFLECT_MODEL
export const getReflectionSummaryModel = () => MODEL_FOR.reflectionSummaries
export const getReflectionTitleModel = () => MODEL_FOR.reflectionTitles

export function isReflectModelAvailable(model: string | null | undefined, provider?: string): model is ReflectModel {
  const config = model ? getModelConfig(model) : undefined
  return config?.reflectModel === true && (!provider || config.provider === provider)
}

/**
 * Returns the current id of a model, since the stored id may be an older one. Returns null if the user can no longer
 * choose the model.
 */
export function migrateReflectModel(model: string | null | undefined): ReflectModel | null {
  const currentId = model === 'kimi-k3' ? 'kimi-k3-1-pro' : model
  return isReflectModelAvailable(currentId) ? currentId : null
}

export function resolveReflectModel(persistedModel?: string | null, lastUsedModel?: string | null): ReflectModel {
  return migrateReflectModel(persistedModel) ?? migrateReflectModel(lastUsedModel) ?? DEFAULT_REFLECT_MODEL
}

export function getReflectReasoningEffortOptions(model: string): readonly ReasoningEffortOption[] {
  const config = getModelConfig(model)
  if (!config?.reflectModel) throw new Error(`Model ${model} is not available in Chat`)
  return config.reasoningEfforts ?? []
}

export function isReflectReasoningEffortSupported(model: string, effort: string): boolean {
  return getReflectReasoningEffortOptions(model).some(({ value }) => value === effort)
}

export function normalizeReflectReasoningEffort(model: string, effort?: string | null): ReflectReasoningEffort {
  const supportedEfforts = getReflectReasoningEffortOptions(model).map(({ value }) => value)
  const requestedEffort = supportedEfforts.find((value) => value === effort)
  const defaultEffort = supportedEfforts.find((value) => value === DEFAULT_REFLECT_REASONING_EFFORT)
  const highestEffort = supportedEfforts.at(-1)
  return requestedEffort ?? defaultEffort ?? highestEffort ?? DEFAULT_REFLECT_REASONING_EFFORT
}

function requireModelConfig(model: string): ModelConfig {
  const config = getModelConfig(model)
  if (!config) throw new Error(`No chat context window is configured for model ${model}`)
  return config
}
