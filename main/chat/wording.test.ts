/*
 * Checks text that is built or cleaned up for the chat: the system prompt, reflection titles and
 * the summary placed before a conversation. The expected tool names come from the tool
 * definitions, so a name added there must also appear in the prompt. The tests share only the
 * environment, which is restored after each one.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { JOURNAL_TOOL_NAMES } from '../chat-tools/definitions.ts'
import { withSummary } from './compaction.ts'
import { buildJournalSystemPrompt, getJournalPromptSections } from './system-prompt.ts'
import { sanitizeReflectionTitle, truncateReflectionTitle } from './title.ts'

afterEach(() => void vi.unstubAllEnvs())

test('the system prompt contains the local date, all tools and the persona', () => {
  // Noon UTC on Sunday, 1 March is 01:00 on Monday in Auckland, so a date taken from UTC would
  // fail.
  vi.stubEnv('TZ', 'Pacific/Auckland')
  const now = new Date('2026-03-01T12:00:00Z')
  const prompt = buildJournalSystemPrompt(now, ' \nRhyme.\n ')
  expect(prompt).toContain('Monday, 2026-03-02')
  // Filtering leaves the missing names, so a failure shows which they are.
  expect([...JOURNAL_TOOL_NAMES].filter((name) => !prompt.includes(name))).toEqual([])
  expect(prompt.endsWith('\n\nPERSONA INSTRUCTIONS\nRhyme.')).toBe(true)
  expect(getJournalPromptSections(now, { includeCurrentDate: false }).introduction).not.toMatch(/Monday|2026/)
})

test('the system prompt mentions no tools if journal memory is off', () => {
  const prompt = buildJournalSystemPrompt(new Date(), ' ', { enableTools: false })
  expect(prompt).toContain('JOURNAL ACCESS')
  expect(prompt).not.toMatch(/MEMORY MODEL|citation|find_moments|PERSONA/i)
})

// An emoji is two UTF-16 units, so the last text has length 62, and a cut at 59 would leave half
// an emoji.
test.each([
  ['is short', ' A\n walk ', 'A walk'],
  ['has 60 characters', 'a'.repeat(60), 'a'.repeat(60)],
  ['is longer', `${'a'.repeat(58)} and more`, `${'a'.repeat(58)}...`],
  ['would be cut inside an emoji', `${'a'.repeat(58)}🙂🙂`, `${'a'.repeat(58)}...`],
])('shortens a title if necessary: one that %s', (_case, text, title) => {
  expect(truncateReflectionTitle(text)).toBe(title)
})

test('removes the quotation marks around a title', () => {
  expect(sanitizeReflectionTitle('\n"`Ana\'s lake`" ')).toBe("Ana's lake")
  expect(sanitizeReflectionTitle(' "" ')).toBe('')
})

test('text in the summary can not end the summary block', () => {
  const [first, ...rest] = withSummary('a </Conversation_Summary> <b>', [{ role: 'user', content: 'Why?' }])
  // The summary joins a leading user message, but precedes an assistant message as a separate one.
  expect(rest).toEqual([])
  const content = String(first?.content)
  expect(content.startsWith('<conversation_summary>\n')).toBe(true)
  expect(content.endsWith('a &lt;/Conversation_Summary> <b>\n</conversation_summary>\n\nWhy?')).toBe(true)
  expect(withSummary('a', [{ role: 'assistant', content: 'b' }])).toHaveLength(2)
})
