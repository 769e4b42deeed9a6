/** What the diarist asked the journal, and what it answered, with its sources. */

import type { EntryRow } from '#db/records/journal.ts'
import type { MomentRow } from '#db/records/memory.ts'
import type { ChatMessageRow, ChatRow } from '#db/records/reflections.ts'
import { CitationRegistry } from '#main/chat-tools/citation-registry.ts'
import { citationLink } from '#shared/citation-markers.ts'
import { serializeReflectionCitations } from '#shared/citations.ts'
import { REFLECT_MODEL_VALUES } from '#shared/models.ts'
import { DEFAULT_REFLECTION_PERSONA_ID } from '#shared/reflection-personas.ts'
import type { ReflectionWorkLog } from '#shared/reflection-turn.ts'
import type { Chance } from './chance.ts'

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

/** Begun on the day of an entry. `past` are the moments up to then, of which the answers speak. */
export function converse(
  entry: Pick<EntryRow, 'id' | 'entry_date'>,
  past: MomentRow[],
  { exchanges, sources }: { exchanges: number; sources: number },
  chance: Chance,
): { chat: ChatRow; messages: ChatMessageRow[] } {
  const model = chance.pick(REFLECT_MODEL_VALUES)
  const chat_id = chance.uuid()
  const began = Date.parse(`${entry.entry_date}T18:00:00Z`)
  const timeOf = (message: number) => new Date(began + Math.floor(message / 2) * FIVE_MINUTES + (message % 2) * 20_000)
  const messages = Array.from({ length: exchanges * 2 }, (_, index): ChatMessageRow => {
    const said = index % 2 === 0 ? ask(past, chance) : answer(past, sources, chance)
    return {
      id: chance.uuid(),
      chat_id,
      model,
      message_kind: 'message',
      ...said,
      updated_at: timeOf(index).toISOString(),
      deleted_at: null,
      sync_status: 'synced',
    }
  })
  const chat: ChatRow = {
    id: chat_id,
    name: about(chance.pick(TITLES), past, chance),
    model,
    summary: null,
    summary_up_to_message_id: null,
    kind: 'reflection',
    entry_id: chance.happens(0.3) ? entry.id : null,
    created_at: timeOf(0).toISOString(),
    anchor_context: null,
    persona_id: DEFAULT_REFLECTION_PERSONA_ID,
    journal_memory_enabled: true,
    updated_at: timeOf(messages.length - 1).toISOString(),
    deleted_at: null,
    sync_status: 'synced',
  }
  return { chat, messages }
}

type Said = Pick<ChatMessageRow, 'role' | 'content' | 'citations' | 'work_log'>

function ask(past: MomentRow[], chance: Chance): Said {
  return { role: 'user', content: about(chance.pick(QUESTIONS), past, chance), citations: null, work_log: null }
}

function answer(past: MomentRow[], sources: number, chance: Chance): Said {
  const registry = new CitationRegistry()
  const paragraphs = Array.from({ length: sources }, () => {
    const moment = chance.pick(past)
    const citation = registry.registerMoment(moment)
    registry.addEvidence(citation, 'moment_summary', moment.summary)
    return `On ${moment.date}, in ${citationLink(moment.name ?? '', citation.key)}: ${moment.summary}`
  })
  const content = [chance.pick(OPENINGS), ...paragraphs, chance.pick(CLOSINGS)].join('\n\n')
  const workLog: ReflectionWorkLog = {
    version: 1,
    duration_ms: chance.between(2000, 30_000),
    items: [{ type: 'tool', name: 'find_moments' }],
  }
  const citations = serializeReflectionCitations(registry.finalize(content))
  return { role: 'assistant', content, citations, work_log: JSON.stringify(workLog) }
}

const about = (line: string, past: MomentRow[], chance: Chance) => line.replace('{name}', chance.pick(past).name ?? '')
