/**
 * Creates the reflections of a sample journal: chats with the AI, with made-up questions about moments, and replies that
 * cite moments.
 */

import type { EntryRow } from '#db/records/journal.ts'
import type { MomentRow } from '#db/records/memory.ts'
import type { ChatMessageRow, ChatRow } from '#db/records/reflections.ts'
import { CitationRegistry } from '#main/chat-tools/citation-registry.ts'
import { createCitationLink } from '#shared/citation-markers.ts'
import { serializeReflectionCitations } from '#shared/citations.ts'
import { REFLECT_MODEL_VALUES } from '#shared/models.ts'
import { DEFAULT_REFLECTION_PERSONA_ID } from '#shared/reflection-personas.ts'
import type { ReflectionWorkLog } from '#shared/reflection-turn.ts'
import type { SeededRandom } from './random.ts'

/**
 * `insertMomentName` fills only the first `{name}` of a template, so each template here has
 * exactly one.
 */
const QUESTIONS = [
  'When did this come up before: {name}?',
  'What have I learned since "{name}"?',
  'Was I fair to everyone in "{name}"?',
  'Help me see what connects "{name}" with the weeks around it.',
  'How did I feel about "{name}" then, and how do I write about it now?',
]
const TITLES = ['Looking back: {name}', 'About {name}', '{name}']
const OPENINGS = [
  'There are a few places to look.',
  'You wrote about this more than once.',
  'It runs through the whole year.',
]
const CLOSINGS = [
  'What stays the same is how you describe the morning after.',
  'You never say it outright, but each of these days ends more quietly than it began.',
  'Is there one of them that you would like to stay with?',
]

const FIVE_MINUTES = 5 * 60 * 1000
const TWENTY_SECONDS = 20 * 1000

/**
 * Creates a chat about the journal that was started on the day of an entry.
 *
 * - `pastMoments`: the moments up to this day, which the questions and replies can be about.
 * - `exchanges`: how many questions the user asks.
 * - `sources`: how many moments each reply cites.
 */
export function createReflection(
  entry: Pick<EntryRow, 'id' | 'entry_date'>,
  pastMoments: MomentRow[],
  { exchanges, sources }: { exchanges: number; sources: number },
  random: SeededRandom,
): { chat: ChatRow; messages: ChatMessageRow[] } {
  const model = random.pick(REFLECT_MODEL_VALUES)
  // All messages and the chat row share this id and the model.
  const chat_id = random.uuid()
  const messages: ChatMessageRow[] = []
  // Draws the message id from `random` after the content has been made, so changing the order of
  // calls changes what a seed creates.
  const addMessage = (content: MessageContent, updated_at: string) => {
    const columns = { id: random.uuid(), chat_id, model, message_kind: 'message', updated_at } as const
    messages.push({ ...columns, ...content, deleted_at: null, sync_status: 'synced' })
  }
  // The `Z` fixes the start at 18:00 UTC, so the result doesn't depend on the computer's time
  // zone.
  const startedAt = Date.parse(`${entry.entry_date}T18:00:00Z`)
  const created_at = new Date(startedAt).toISOString()
  // Exchange 1, the second one, asks at 18:05:00 and gets its reply at 18:05:20. The reply delay
  // must stay shorter than the gap between questions, or the messages would no longer be in order
  // of time.
  for (let exchange = 0; exchange < exchanges; exchange++) {
    const askedAt = startedAt + exchange * FIVE_MINUTES
    addMessage(createQuestion(pastMoments, random), new Date(askedAt).toISOString())
    addMessage(createReply(pastMoments, sources, random), new Date(askedAt + TWENTY_SECONDS).toISOString())
  }
  // Built after the messages, because `updated_at` is the time of the last one. Without exchanges
  // it falls back to `created_at`. The title picks its own moment, which can differ from those in
  // the questions.
  const chat: ChatRow = {
    id: chat_id,
    name: insertMomentName(random.pick(TITLES), pastMoments, random),
    model,
    summary: null,
    summary_up_to_message_id: null,
    kind: 'reflection',
    entry_id: random.nextBoolean(0.3) ? entry.id : null,
    created_at,
    anchor_context: null,
    persona_id: DEFAULT_REFLECTION_PERSONA_ID,
    journal_memory_enabled: true,
    updated_at: messages.at(-1)?.updated_at ?? created_at,
    deleted_at: null,
    sync_status: 'synced',
  }
  return { chat, messages }
}

/**
 * What differs between a question and a reply. `addMessage` adds the other columns.
 */
type MessageContent = Pick<ChatMessageRow, 'role' | 'content' | 'citations' | 'work_log'>

function createQuestion(pastMoments: MomentRow[], random: SeededRandom): MessageContent {
  return {
    role: 'user',
    content: insertMomentName(random.pick(QUESTIONS), pastMoments, random),
    citations: null,
    work_log: null,
  }
}

/**
 * Each reply has its own registry, so its citations hold only what this reply has registered.
 */
function createReply(pastMoments: MomentRow[], sources: number, random: SeededRandom): MessageContent {
  const registry = new CitationRegistry()
  const paragraphs = Array.from({ length: sources }, () => {
    // Moments can be picked more than once, so `sources` counts paragraphs, not different moments.
    const moment = random.pick(pastMoments)
    const citation = registry.registerMoment(moment)
    registry.addEvidence(citation, 'moment_summary', moment.summary)
    return `On ${moment.date}, in ${createCitationLink(moment.name ?? '', citation.key)}: ${moment.summary}`
  })
  // With three sources this makes five paragraphs. The text must be complete before
  // `registry.finalize` gets it, as the citation links are part of it.
  const content = [random.pick(OPENINGS), ...paragraphs, random.pick(CLOSINGS)].join('\n\n')
  const workLog: ReflectionWorkLog = {
    version: 1,
    duration_ms: random.between(2000, 30_000),
    items: [{ type: 'tool', name: 'find_moments' }],
  }
  const citations = serializeReflectionCitations(registry.finalize(content))
  return { role: 'assistant', content, citations, work_log: JSON.stringify(workLog) }
}

/**
 * `moments` must not be empty: `pick` would return undefined, and reading its name would throw.
 * This holds even for a chat without exchanges, because the title needs a moment too.
 */
const insertMomentName = (template: string, moments: MomentRow[], random: SeededRandom) =>
  template.replace('{name}', random.pick(moments).name ?? '')
