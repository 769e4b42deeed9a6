import type { ChatMessage } from '#services/ai/chat-types.ts'

/** The results of each tool by its name, oldest first. */
export type ToolResults = Map<string, unknown[]>

export function toolResults(messages: ChatMessage[]): ToolResults {
  const toolNames = new Map<string, string>()
  const results: ToolResults = new Map()
  for (const message of messages) {
    if (message.role === 'assistant') {
      for (const call of message.tool_calls ?? []) toolNames.set(call.id, call.function.name)
    }
    if (message.role !== 'tool') continue
    const toolName = toolNames.get(message.tool_call_id) ?? ''
    results.set(toolName, [...(results.get(toolName) ?? []), parseResult(message.content)])
  }
  return results
}

/**
 * Parses a tool's result. Returns an empty object for text that isn't JSON, such as a chapter in Markdown or the
 * placeholder for an old result.
 */
function parseResult(content: string): unknown {
  try {
    return JSON.parse(content)
  } catch {
    return {}
  }
}
