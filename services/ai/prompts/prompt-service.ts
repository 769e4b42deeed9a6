/**
 * Turns a prompt and its values into the messages of one request. A template knows two tags: {{{name}}} puts in a value as it
 * is, for JSON and Markdown, and {{name}} one that is escaped, for plain words and numbers.
 */

import type { ChatMessage } from '../chat-types.ts'
import { defaultPromptRegistry } from './registry.ts'

export interface PromptDefinition {
  name: string
  /** Goes up with every change of the text. */
  version: number
  systemTemplate: string
  userTemplate?: string
}

export type PromptRegistry = ReadonlyMap<string, PromptDefinition>

type Variables = Record<string, unknown>

const TAG = /\{\{\{(\w+)\}\}\}|\{\{(\w+)\}\}/g

export class PromptService {
  readonly #registry: PromptRegistry

  constructor(registry: PromptRegistry = defaultPromptRegistry) {
    this.#registry = registry
  }

  async fetchPrompt(name: string): Promise<PromptDefinition | null> {
    return this.#registry.get(name) ?? null
  }

  /** Exactly the variables that the prompt uses must be given: a forgotten one would ask the model about nothing. */
  async getPrompt(name: string, variables: Variables): Promise<{ messages: ChatMessage[] }> {
    const prompt = await this.fetchPrompt(name)
    if (!prompt) throw new Error(`Prompt not found: ${name}`)
    const { systemTemplate, userTemplate } = prompt
    checkVariables(name, extractTemplateVariables(systemTemplate + (userTemplate ?? '')), variables)
    const messages: ChatMessage[] = [{ role: 'system', content: render(systemTemplate, variables) }]
    if (userTemplate) messages.push({ role: 'user', content: render(userTemplate, variables) })
    return { messages }
  }
}

/** Each name once, in the order of its first use. */
export function extractTemplateVariables(template: string): string[] {
  return [...new Set(Array.from(template.matchAll(TAG), ([, plain, escaped]) => plain ?? escaped ?? ''))]
}

function checkVariables(name: string, expected: string[], variables: Variables): void {
  const missing = expected.filter(
    (variable) => !Object.hasOwn(variables, variable) || variables[variable] === undefined,
  )
  const extra = Object.keys(variables).filter((variable) => !expected.includes(variable))
  const details = [
    ...(missing.length > 0 ? [`missing: ${missing.join(', ')}`] : []),
    ...(extra.length > 0 ? [`extra: ${extra.join(', ')}`] : []),
  ]
  if (details.length === 0) return
  throw new Error(`[PromptService] Variable mismatch for prompt "${name}" (${details.join(' | ')})`)
}

function render(template: string, variables: Variables): string {
  return template.replace(TAG, (_tag, plain?: string, escaped?: string) =>
    plain ? textOf(variables[plain]) : escapeHtml(textOf(variables[escaped ?? ''])),
  )
}

const textOf = (value: unknown) => String(value ?? '')

const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }
const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (character) => ESCAPES[character] ?? character)
