import { expect, test } from 'vitest'
import type { ReflectionCitation } from '#shared/citations.ts'
import type { ChatViewMessage } from '../session/chat-messages.ts'
import { citationDisplayLabel, collectChatSources } from './chat-sources.ts'
import { toOutlineItems } from './conversation-outline.tsx'

const cite = (type: ReflectionCitation['type'], id: string, more: Partial<ReflectionCitation> = {}) => ({
  key: 'S1',
  type,
  id,
  label: id,
  references: [],
  ...more,
})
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

test('each source is listed once, as the newest reply names it', () => {
  const sections = collectChatSources([
    message('assistant', 'a', cite('moment', 'm', { title: 'Old name' }), cite('thread', 't')),
    message('assistant', 'b', cite('entry', 'e'), cite('moment', 'm', { title: 'New name' })),
    { ...message('assistant', 'c', cite('moment', 'n')), pending: true },
  ])
  expect(sections.map(({ title, citations }) => [title, ...citations.map(citationDisplayLabel)])).toEqual([
    ['Threads', 't'],
    ['Moments', 'New name'],
    ['Entries', 'e'],
  ])
})

test.each([
  [{ entryDate: '2025-03-05' }, 'Mar 5, 2025'],
  [{ date: 'some day' }, 'some day'],
  [{}, 'Label'],
])('a day is named by its date: %j', (dates, label) => {
  expect(citationDisplayLabel(cite('entry', 'e', { label: 'Label', ...dates }))).toBe(label)
})

test('a long prompt is announced by its beginning', () => {
  const [, item] = toOutlineItems([
    message('user', 'One'),
    message('assistant', 'x'),
    message('user', `**a**${'b'.repeat(99)}`),
  ])
  expect(item?.label).toBe(`a${'b'.repeat(99)}`)
  expect(item?.ariaLabel).toBe(`Go to turn 2: a${'b'.repeat(70)}…`)
})
