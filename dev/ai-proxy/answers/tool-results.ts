import type { ChatMessage } from '#services/ai/chat-types.ts'

/** Returns all tool results in these messages by the name of the tool, oldest first. */
export function toolResults(messages: ChatMessage[]): Map<string, unknown[]> {
  const names = new Map<string, string>()
  const results = new Map<string, unknown[]>()
  for (const message of messages) {
    if (message.role === 'assistant') {
      for (const call of message.tool_calls ?? []) names.set(call.id, call.function.name)
    }
    if (message.role !== 'tool') continue
    const name = names.get(message.tool_call_id) ?? ''
    results.set(name, [...(results.get(name) ?? []), parsed(message.content)])
  }
  return results
}

/**
 * Parses a tool's result. Returns an empty object for text that isn't JSON, such as a chapter in Markdown or the
 * placeholder for an old result.
 */
function parsed(content: string): unknown {
  try {
    return JSON.parse(content)
  } catch {
    return {}
  }
}
