/**
 * Creates the chat messages of a request from a prompt template and its values. A template can contain two kinds of
 * tags: {{{name}}} inserts a value unchanged, which is needed for JSON and Markdown. {{name}} inserts it with HTML
 * characters escaped, for plain text and numbers.
 */

import type { ChatMessage } from '../chat-types.ts'
import { defaultPromptRegistry } from './registry.ts'

export interface PromptDefinition {
  name: string
  /** Increase this whenever you change the text. */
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
   * Creates the messages of a prompt. Throws an error unless `variables` contains exactly the variables that the
   * template uses.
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

export function extractTemplateVariables(template: string): string[] {
  const names = Array.from(template.matchAll(TEMPLATE_TAG), ([, unescaped, escaped]) => unescaped ?? escaped ?? '')
  return [...new Set(names)]
}

function assertVariablesMatch(promptName: string, expected: string[], variables: Variables): void {
  const isGiven = (name: string) => Object.hasOwn(variables, name) && variables[name] !== undefined
  const missing = expected.filter((name) => !isGiven(name))
  const extra = Object.keys(variables).filter((name) => !expected.includes(name))
  const details: string[] = []
  if (missing.length > 0) details.push(`missing: ${missing.join(', ')}`)
  if (extra.length > 0) details.push(`extra: ${extra.join(', ')}`)
  if (details.length === 0) return
  throw new Error(`[PromptService] Variable mismatch for prompt "${promptName}" (${details.join(' | ')})`)
}

function render(template: string, variables: Variables): string {
  return template.replace(TEMPLATE_TAG, (_tag, unescapedName?: string, escapedName?: string) =>
    unescapedName ? toText(variables[unescapedName]) : escapeHtml(toText(variables[escapedName ?? ''])),
  )
}

const toText = (value: unknown) => String(value ?? '')

const HTML_ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }
const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (character) => HTML_ESCAPES[character] ?? character)
