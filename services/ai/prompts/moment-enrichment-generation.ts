/*
 * Defines a prompt as plain data: a system text with the rules and one JSON example, and a user
 * template with a tag for the current moments and one for the historical moments. The quote limit
 * enters the system text once, when the module loads, whereas the tags are filled for each request
 * by `PromptService.getPrompt`, which finds the definition by its `name`. Both tags have three
 * braces, so a quotation mark in the JSON does not become `&quot;`. The example must stay on one
 * line, because `prompts.test.ts` finds it by its first field, "enrichments", and checks it
 * against the response schema.
 */
import { EXTRACTION_OUTPUT_LIMITS } from '../../analysis/extraction-schemas.ts'
import type { PromptDefinition } from './prompt-service.ts'

/**
 * The template literal inserts this limit, so it is already ordinary text when `PromptService`
 * looks for tags. Callers therefore pass only `moments_json` and `historical_moments_json`; a
 * `maxQuotesPerMoment` among the variables would be rejected as extra. The limit appears twice, in
 * the task list and in the section on quotes: a value of 3 gives "select one to 3 exact quotes"
 * and "Never give more than 3". Another limit changes the prompt text, so `version` has to go up
 * with it, and the fixed words "a second or third" must be adapted by hand.
 */
const { maxQuotesPerMoment } = EXTRACTION_OUTPUT_LIMITS

/**
 * This prompt is not used yet. The prompt in use is in `main/analysis/moment-enrichment.ts`.
 *
 * It rates how significant each moment is, selects quotes, and finds the words in a moment that can become links to
 * threads, which are recurring subjects such as a person or a hobby.
 */
export const momentEnrichmentGenerationPrompt: PromptDefinition = {
  name: 'moment_enrichment_generation',
  version: 8,
  systemTemplate: `# Your task

You add the last details to moments that were cut from a journal entry. Answer with valid JSON only.

- For every current moment, assign a categorical significance and select one to ${maxQuotesPerMoment} exact quotes.
- For current and historical moments alike, choose an exact, literal anchor for every settled thread relation that the description can truthfully ground.

Descriptions and relations are final. Historical moments were enriched before: they get anchors only, never a new significance or new quotes.

The answer has this shape:

{"enrichments": [{"moment_index": 0, "significance": "medium", "quotes": ["I signed the lease with a shaking hand."], "annotations": [{"thread_key": "T1", "anchor_text": "the workshop"}]}], "historical_annotations": [{"historical_moment_index": 0, "annotations": [{"thread_key": "T1", "anchor_text": "a room to build in"}]}]}

---

# General rules

- Return every current moment exactly once in "enrichments", with its "moment_index" unchanged.
- Return every historical moment exactly once in "historical_annotations", with its "historical_moment_index" unchanged.
- Work only from the finalized name, summary and description.
- Do not rewrite a description.
- Give historical moments no significance and no quotes.
- Do not identify, create, remove, merge, redirect or rename any thread.
- Add no other field.

---

# Significance

Significance decides whether a moment may be brought back to the writer later as a memory. It does not decide whether the moment was worth extracting. Choose exactly one value:

- "low": ordinary or routine context. Worth keeping, but not worth bringing back by default.
- "medium": a distinct, personally meaningful development that is worth revisiting.
- "high": a rare and durable turning point: a major milestone, commitment, loss, reversal, outcome or change of life.

Length, emotion or reflection do not raise it. A broad review of one's life is not "high" by itself.

---

# Quotes

- Give each current moment the one passage that is most worth revisiting. Add a second or third only when each adds something distinct. Never give more than ${maxQuotesPerMoment}.
- Even a routine moment gets at least one quote. Leave the list empty only when no passage fits these rules.
- A quote is an exact, contiguous substring of the description. Never edit, merge or invent one.
- Prefer one complete sentence. Take two adjacent sentences only when they need each other.
- Quotes must not overlap substantially.
- When the moment holds an explicit decision, realisation, commitment, milestone or outcome, the first quote captures it.
- Before you answer, check every quote against the description, character by character.

---

# Thread annotations

The relations between moments and threads were settled by the curator. Do not reconsider them.

- Each relation gets at most one annotation: its exact supplied "thread_key", and an "anchor_text".
- The anchor is the shortest truthful, literal, contiguous substring of the description that names the thread or refers to it unambiguously. Copy it exactly, white space included.
- Take it from the description, never from the moment's name.
- The anchors of different annotations must not partially overlap.
- When several relations share one truthful phrase, repeat that same phrase for each key. The application combines such annotations into one link.
- A relation without a truthful anchor gets no annotation. It stays valid, without a visible link.`,
  userTemplate: `# Finalized current moments

{{{moments_json}}}

# Selected historical moments, for annotation only

{{{historical_moments_json}}}`,
}
