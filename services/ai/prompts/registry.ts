/*
 * Collects the prompts into the map that `PromptService` uses when its constructor gets no
 * registry.
 */
import { attachmentMatchingPrompt } from './attachment-matching.ts'
import { entryExtractionPrompt } from './entry-extraction.ts'
import { historicalThreadLinkerPrompt } from './historical-thread-linker.ts'
import { momentEnrichmentGenerationPrompt } from './moment-enrichment-generation.ts'
import type { PromptRegistry } from './prompt-service.ts'
import { threadCuratorPrompt } from './thread-curator.ts'
import { threadUpdatePrompt } from './thread-update.ts'

/**
 * The key is the prompt's own `name`; with two equal names, the later entry would silently replace
 * the earlier one.
 */
export const defaultPromptRegistry: PromptRegistry = new Map(
  [
    entryExtractionPrompt,
    momentEnrichmentGenerationPrompt,
    attachmentMatchingPrompt,
    historicalThreadLinkerPrompt,
    threadCuratorPrompt,
    threadUpdatePrompt,
  ].map((prompt) => [prompt.name, prompt]),
)
