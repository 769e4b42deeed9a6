/** The chat models that reflections may use, in the order of the menu. */
export const REFLECT_MODEL_VALUES = ['deepseek-v4-1-flash', 'kimi-k3-1-pro'] as const

export type ReflectModel = (typeof REFLECT_MODEL_VALUES)[number]

export const REFLECT_REASONING_EFFORT_VALUES = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const

export type ReflectReasoningEffort = (typeof REFLECT_REASONING_EFFORT_VALUES)[number]
