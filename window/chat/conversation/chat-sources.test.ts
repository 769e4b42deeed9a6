/*
 * Tests how cited sources are collected and named, and how prompts are labelled in the outline.
 * The two helpers build citations and messages with just enough data, and each test passes them
 * straight to the functions without rendering anything.
 */
import { expect, test } from 'vitest'
import type { ReflectionCitation } from '#shared/citations.ts'
import type { ChatViewMessage } from '../session/chat-messages.ts'
import { citationDisplayLabel, collectChatSources } from './chat-sources.ts'
import { toOutlineItems } from './conversation-outline.tsx'

const citation = (type: ReflectionCitation['type'], id: string, otherFields: Partial<ReflectionCitation> = {}) => ({
  key: 'S1',
  type,
  id,
  label: id,
  references: [],
  ...otherFields,
})
/**
 * The content doubles as the id, so messages in one list need different contents.
 */
const message = (
  role: ChatViewMessage['role'],
  content: string,
  ...citations: ReflectionCitation[]
): ChatViewMessage => ({
  id: content,
  role,
  messageKind: 'message' as const,
  content,
  citations,
  model: null,
  updatedAt: null,
})

test('lists each source once, with its name from the newest reply', () => {
  // Moment "m" is cited twice and must appear once, as "New name". Moment "n" is only cited in a
  // pending reply, so it must be missing.
  const sections = collectChatSources([
    message('assistant', 'a', citation('moment', 'm', { title: 'Old name' }), citation('thread', 't')),
    message('assistant', 'b', citation('entry', 'e'), citation('moment', 'm', { title: 'New name' })),
    { ...message('assistant', 'c', citation('moment', 'n')), pending: true },
  ])
  expect(sections.map(({ title, citations }) => [title, ...citations.map(citationDisplayLabel)])).toEqual([
    ['Threads', 't'],
    ['Moments', 'New name'],
    ['Entries', 'e'],
  ])
})

// A text that can't be parsed as a date is shown unchanged, and without a date the label is used.
test.each([
  [{ entryDate: '2025-03-05' }, 'Mar 5, 2025'],
  [{ date: 'some day' }, 'some day'],
  [{}, 'Label'],
])('shows the date as the name of an entry: %j', (dates, label) => {
  expect(citationDisplayLabel(citation('entry', 'e', { label: 'Label', ...dates }))).toBe(label)
})

test('screen readers only read the beginning of a long prompt in the outline', () => {
  const [, item] = toOutlineItems([
    message('user', 'One'),
    message('assistant', 'x'),
    message('user', `**a**${'b'.repeat(99)}`),
  ])
  expect(item?.label).toBe(`a${'b'.repeat(99)}`)
  // The reply doesn't count as a turn, so the second prompt is turn 2. Of its 100 characters, the
  // first 71 are kept.
  expect(item?.ariaLabel).toBe(`Go to turn 2: a${'b'.repeat(70)}…`)
})
