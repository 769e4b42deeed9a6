/**
 * Declares the six tools with which a model can read the journal. None of them changes anything. `arguments.ts`
 * validates what a model passes to them.
 */

interface Parameter {
  type: 'string' | 'integer'
  description?: string
  enum?: readonly string[]
  default?: string | number
  pattern?: string
  format?: 'uuid'
  minLength?: number
  minimum?: number
  maximum?: number
}

export interface ToolDefinition {
  type: 'function'
  function: {
    name: string
    description: string
    parameters: {
      type: 'object'
      properties: Record<string, Parameter>
      required?: string[]
      anyOf?: { required: string[] }[]
    }
  }
}

export type JournalToolName =
  'get_entry_by_date' | 'get_thread' | 'get_moment' | 'find_moments' | 'find_threads' | 'get_synthesis'

/** How many moments one call of `find_moments` returns, by its `mode`. */
export const FIND_MOMENTS_LIMITS = {
  focused: { default: 20, max: 30 },
  exhaustive: { default: 50, max: 50 },
} as const

/** Numbers in the result of `find_moments` that tell the model how complete the result is. */
export type MomentSearchCounter =
  'candidate_count' | 'scope_count' | 'embedding_searchable_count' | 'lexical_match_count'

export const FIND_THREADS_LIMITS = { default: 12, max: 30 } as const

/**
 * The curator is the analysis step that looks for new threads. It gets fewer results than other callers of the tools.
 */
export const CURATOR_TOOL_POLICY = {
  findMomentsDefaultLimit: 8,
  findMomentsMaxLimit: 15,
  findThreadsDefaultLimit: 8,
  findThreadsMaxLimit: 12,
} as const

const isoDateParameter = (description: string): Parameter => ({
  type: 'string',
  pattern: '^\\d{4}-\\d{2}-\\d{2}$',
  description: `${description}, as YYYY-MM-DD.`,
})

const uuidParameter = (description: string): Parameter => ({ type: 'string', format: 'uuid', description })

export const JOURNAL_TOOLS: readonly ToolDefinition[] = [
  defineTool('get_entry_by_date', 'Fetch the complete journal entry of one date as Markdown.', {
    properties: { date: isoDateParameter('The date of the entry') },
    required: ['date'],
  }),
  defineTool(
    'get_thread',
    'Fetch one active thread by its id: its canonical name, its type, its summary and when it was last updated.',
    { properties: { id: uuidParameter('The UUID of the thread.') }, required: ['id'] },
  ),
  defineTool('get_moment', 'Fetch one moment by its id, with its full canonical Markdown content.', {
    properties: { id: uuidParameter('The UUID of the moment.') },
    required: ['id'],
  }),
  defineTool(
    'find_moments',
    'Find compact summaries of moments: by full-text, semantic or hybrid retrieval, as a timeline of one thread, or both. ' +
      'Results of a query are ranked by relevance; order applies only to a timeline without a query.',
    {
      properties: {
        query: {
          type: 'string',
          minLength: 1,
          description: 'A natural-language description of the evidence to retrieve.',
        },
        from: isoDateParameter('Optional first date, inclusive'),
        to: isoDateParameter('Optional last date, inclusive'),
        thread_id: uuidParameter('Optional UUID of a thread: only its moments are looked through.'),
        retrieval: {
          type: 'string',
          enum: ['fts', 'semantic', 'hybrid'],
          default: 'hybrid',
          description:
            'How to search for the query: fts for exact names, phrases and literal mentions, semantic for concepts and ' +
            'paraphrases, hybrid when both signals help. Requires query.',
        },
        order: {
          type: 'string',
          enum: ['recent', 'chronological'],
          default: 'recent',
          description: 'The order of a timeline, when there is no query.',
        },
        mode: {
          type: 'string',
          enum: ['focused', 'exhaustive'],
          default: 'focused',
          description:
            'focused returns a small ranked set; exhaustive supports paginated retrieval of the whole scope.',
        },
        cursor: {
          type: 'string',
          minLength: 1,
          description: 'The opaque next_cursor of the preceding result. All other arguments must stay unchanged.',
        },
        limit: {
          type: 'integer',
          minimum: 1,
          maximum: FIND_MOMENTS_LIMITS.exhaustive.max,
          description:
            `Batch size: focused defaults to ${FIND_MOMENTS_LIMITS.focused.default} and allows at most ` +
            `${FIND_MOMENTS_LIMITS.focused.max}, exhaustive defaults to ${FIND_MOMENTS_LIMITS.exhaustive.default} and ` +
            `allows at most ${FIND_MOMENTS_LIMITS.exhaustive.max}.`,
        },
      },
      anyOf: [{ required: ['query'] }, { required: ['thread_id'] }],
    },
  ),
  defineTool(
    'find_threads',
    'Find active, durable threads by name or topic. Without a query, return a balanced selection of connected threads.',
    {
      properties: {
        query: { type: 'string', minLength: 1, description: 'Optional name or topic of a thread.' },
        limit: {
          type: 'integer',
          minimum: 1,
          maximum: FIND_THREADS_LIMITS.max,
          default: FIND_THREADS_LIMITS.default,
        },
      },
    },
  ),
  defineTool('get_synthesis', 'Fetch the chapter of a completed month, where there is one, as Markdown.', {
    properties: {
      period: { type: 'string', enum: ['month'], description: 'The period of the chapter to read.' },
      key: { type: 'string', description: 'The month as YYYY-MM. Required.' },
    },
    required: ['period', 'key'],
  }),
]

export const JOURNAL_TOOL_NAMES: ReadonlySet<string> = new Set(JOURNAL_TOOLS.map((tool) => tool.function.name))

const MEMORY_READ_TOOL_NAMES: ReadonlySet<string> = new Set<JournalToolName>([
  'get_thread',
  'get_moment',
  'find_moments',
  'find_threads',
])

/**
 * Returns the tools for the curator, the analysis step that looks for new threads. It can read moments and threads, but
 * no entries or chapters.
 */
export function getCuratorMemoryTools(): ToolDefinition[] {
  const memoryTools = JOURNAL_TOOLS.filter((tool) => MEMORY_READ_TOOL_NAMES.has(tool.function.name))
  return memoryTools.map(applyCuratorLimits)
}

function applyCuratorLimits(tool: ToolDefinition): ToolDefinition {
  const { mode, cursor, ...properties } = tool.function.parameters.properties
  switch (tool.function.name) {
    case 'find_moments': {
      const limit: Parameter = {
        type: 'integer',
        minimum: 1,
        maximum: CURATOR_TOOL_POLICY.findMomentsMaxLimit,
        default: CURATOR_TOOL_POLICY.findMomentsDefaultLimit,
        description: 'The maximum number of compact results to return.',
      }
      return withProperties(tool, { ...properties, limit })
    }
    case 'find_threads': {
      const limit: Parameter = {
        type: 'integer',
        minimum: 1,
        maximum: CURATOR_TOOL_POLICY.findThreadsMaxLimit,
        default: CURATOR_TOOL_POLICY.findThreadsDefaultLimit,
      }
      return withProperties(tool, { ...properties, limit })
    }
    default:
      return tool
  }
}

function defineTool(
  name: JournalToolName,
  description: string,
  parameters: Omit<ToolDefinition['function']['parameters'], 'type'>,
): ToolDefinition {
  return { type: 'function', function: { name, description, parameters: { type: 'object', ...parameters } } }
}

function withProperties(tool: ToolDefinition, properties: Record<string, Parameter>): ToolDefinition {
  return { ...tool, function: { ...tool.function, parameters: { ...tool.function.parameters, properties } } }
}
