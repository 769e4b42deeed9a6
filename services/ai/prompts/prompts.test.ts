/*
 * Checks the registered prompts against the code that fills them and the schemas that read the
 * answers. The first tests build messages through `PromptService`, while the last one reads the
 * system templates straight from the registry. No model is called.
 */
import { expect, test } from 'vitest'
import {
  AttachmentMatchingOutputSchema,
  ExtractionDraftOutputSchema,
  MomentEnrichmentGenerationOutputSchema,
  ThreadUpdateBatchResultSchema,
  ThreadUpdateDecisionSchema,
} from '../../analysis/extraction-schemas.ts'
import { extractTemplateVariables, PromptService } from './prompt-service.ts'
import { defaultPromptRegistry } from './registry.ts'

/**
 * Each odd part would expose a different mistake: escaping would change the quotes, `<` and `&`; a
 * replacement string instead of a function would expand `$&`; and a second rendering pass would
 * fill in `{{entry_date}}`.
 */
const JOURNAL = '{"id":1,"text":"She said \\"a < b & c\\" – $& {{entry_date}}"}'

test.each([
  ['entry_extraction', ['journal_entry']],
  ['moment_enrichment_generation', ['moments_json', 'historical_moments_json']],
  ['attachment_matching', ['moments_json']],
  ['historical_thread_linker', ['max_links_per_thread', 'max_links_total', 'entry_date', 'new_threads_json']],
  ['thread_curator', ['thread_types', 'existing_threads_context', 'moments_json']],
  ['thread_update', ['threads_json']],
])('%s uses exactly these variables, and inserts journal text unchanged', async (name, variables) => {
  const prompt = await new PromptService().fetchPrompt(name)
  // Order counts here: names come in order of first appearance, system template first.
  expect(extractTemplateVariables(`${prompt?.systemTemplate}${prompt?.userTemplate}`)).toEqual(variables)

  const values = Object.fromEntries(variables.map((variable) => [variable, JOURNAL]))
  const { messages } = await new PromptService().getPrompt(name, values)
  expect(messages.map(({ role }) => role)).toEqual(['system', 'user'])
  // In `historical_thread_linker`, `{{entry_date}}` yields an escaped copy, so the match comes
  // from `{{{new_threads_json}}}`.
  expect(messages[1]?.content).toContain(JOURNAL)
})

// An empty string counts as given, but a key set to undefined counts as missing.
test.each([
  ['no variable', {}, 'missing: journal_entry'],
  ['an unknown variable', { journal_entry: '', mood: 1 }, 'extra: mood'],
  ['a wrong variable', { entry: '' }, 'missing: journal_entry | extra: entry'],
  ['an undefined variable', { journal_entry: undefined }, 'missing: journal_entry'],
])('throws an error for a prompt with %s', async (_case, variables, details) => {
  await expect(new PromptService().getPrompt('entry_extraction', variables)).rejects.toThrow(
    `[PromptService] Variable mismatch for prompt "entry_extraction" (${details})`,
  )
})

test('escapes HTML in double-brace tags, and inserts nothing for null', async () => {
  const poem = { name: 'poem', version: 1, systemTemplate: '{{a}}{{{b}}}|{{c}}' }
  const service = new PromptService(new Map([['poem', poem]]))
  expect(await service.getPrompt('poem', { a: '<b>', b: '<i>', c: null })).toEqual({
    messages: [{ role: 'system', content: '&lt;b&gt;<i>|' }],
  })
  // The custom map replaces the default registry, so even a default name is unknown, and this
  // error comes before the variable check.
  await expect(service.getPrompt('entry_extraction', {})).rejects.toThrow('Prompt not found: entry_extraction')
})

/** Models copy the examples in a prompt, so each example must match the schema of the response. */
test.each([
  ['entry_extraction', 'moments', ExtractionDraftOutputSchema],
  ['thread_update', 'decisions', ThreadUpdateBatchResultSchema],
  ['thread_update', 'thread_key', ThreadUpdateDecisionSchema],
  ['moment_enrichment_generation', 'enrichments', MomentEnrichmentGenerationOutputSchema],
  ['attachment_matching', 'assignments', AttachmentMatchingOutputSchema],
])('the examples in %s that begin with "%s" match their schema', (name, firstField, schema) => {
  const text = defaultPromptRegistry.get(name)?.systemTemplate ?? ''
  // `[^{]*` allows prose before the example, but its first brace must open the wanted field. This
  // keeps the "decisions" wrapper out of the "thread_key" case.
  const examples = text.match(new RegExp(`^[^{]*\\{"${firstField}".*$`, 'gm')) ?? []
  // Without a match the loop would check nothing and pass.
  expect(examples.length).toBeGreaterThan(0)
  for (const example of examples) {
    const json = example.slice(example.indexOf('{'), example.lastIndexOf('}') + 1)
    expect(schema.safeParse(JSON.parse(json)).error).toBeUndefined()
  }
})
