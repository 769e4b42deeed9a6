import type { ChatMessage } from '../chat-types.ts'

export interface PromptDefinition {
  name: string
  version: number
  systemTemplate: string
  userTemplate?: string
}

export class PromptService {
  /** The messages of one request. Exactly the variables that the prompt names must be given. */
  async getPrompt(_name: string, _variables: Record<string, unknown>): Promise<{ messages: ChatMessage[] }> {
    throw new Error('The prompts are not written yet')
  }
}
