import type { ChatMessage } from '#services/ai/chat-types.ts'

/** What each journal tool has answered in these messages, oldest first. A chapter comes as Markdown, not as JSON. */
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

/** An earlier result may have been left out to save space. */
function parsed(content: string): unknown {
  try {
    return JSON.parse(content)
  } catch {
    return {}
  }
}
