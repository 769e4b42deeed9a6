/**
 * Creates the chat messages of a request from a prompt template and its values. A template can contain two kinds of
 * tags: {{{name}}} inserts a value unchanged, which is needed for JSON and Markdown. {{name}} inserts it with HTML
 * characters escaped, for plain text and numbers.
 */

import type { ChatMessage } from '../chat-types.ts'
import { defaultPromptRegistry } from './registry.ts'

export interface PromptDefinition {
  name: string
  /** Increased with every change of the text. */
  version: number
  systemTemplate: string
  userTemplate?: string
}

export type PromptRegistry = ReadonlyMap<string, PromptDefinition>

type Variables = Record<string, unknown>

const TEMPLATE_TAG = /\{\{\{(\w+)\}\}\}|\{\{(\w+)\}\}/g

export class PromptService {
  readonly #registry: PromptRegistry

  constructor(registry: PromptRegistry = defaultPromptRegistry) {
    this.#registry = registry
  }

  async fetchPrompt(name: string): Promise<PromptDefinition | null> {
    return this.#registry.get(name) ?? null
  }

  /**
   * Creates the messages of a prompt. Throws an error if a variable of the template is missing, or if one is given that
   * it doesn't use.
   */
  async getPrompt(name: string, variables: Variables): Promise<{ messages: ChatMessage[] }> {
    const prompt = await this.fetchPrompt(name)
    if (!prompt) throw new Error(`Prompt not found: ${name}`)
    const { systemTemplate, userTemplate } = prompt
    assertVariablesMatch(name, extractTemplateVariables(systemTemplate + (userTemplate ?? '')), variables)
    const messages: ChatMessage[] = [{ role: 'system', content: render(systemTemplate, variables) }]
    if (userTemplate) messages.push({ role: 'user', content: render(userTemplate, variables) })
    return { messages }
  }
}

/** Returns the names of the variables in a template, without duplicates. */
export function extractTemplateVariables(template: string): string[] {
  return [...new Set(Array.from(template.matchAll(TEMPLATE_TAG), ([, plain, escaped]) => plain ?? escaped ?? ''))]
}

function assertVariablesMatch(name: string, expected: string[], variables: Variables): void {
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
  return template.replace(TEMPLATE_TAG, (_tag, plain?: string, escaped?: string) =>
    plain ? toText(variables[plain]) : escapeHtml(toText(variables[escaped ?? ''])),
  )
}

const toText = (value: unknown) => String(value ?? '')

const HTML_ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }
const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (character) => HTML_ESCAPES[character] ?? character)
