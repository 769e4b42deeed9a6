import { expect, test } from 'vitest'
import {
  createReflectionContextHref,
  getReflectionContextLinks,
  REFLECTION_CONTEXT_LINK_PREFIX as PREFIX,
  parseReflectionContextHref,
  type ReflectionContextLink,
  stripReflectionContextLinks,
} from './reflection-context-links.ts'

const MOMENT = `${PREFIX}moment/m-1`

test('reads the links that it creates, and rejects links with any other format', () => {
  const sources: ReflectionContextLink[] = [
    { kind: 'moment', id: 'm-1' },
    { kind: 'thread', id: 't_1' },
    { kind: 'entry', id: 'e1', date: '2026-03-01' },
    { kind: 'reflection', id: 'r1', messageId: 'a1' },
  ]
  const hrefs = sources.map(createReflectionContextHref)
  expect(hrefs[2]).toBe('https://context.orvale.invalid/entry/e1/2026-03-01')
  expect(hrefs.map(parseReflectionContextHref)).toEqual(sources)
  const invalidHrefs = [
    ...hrefs.flatMap((href) => [`${href}/`, `${href}?a`, `${href}#a`, `${href}/x`]),
    `${PREFIX}moment/${'a'.repeat(65)}`,
    `${PREFIX}entry/e1`,
    `${PREFIX}entry/e1/yesterday`,
    `${PREFIX}reflection/r1`,
    `${PREFIX}quote/q1`,
    MOMENT.replace('https', 'http'),
  ]
  for (const href of invalidHrefs) expect(parseReflectionContextHref(href), href).toBeNull()
})

test('finds links in Markdown, and replaces them by their text', () => {
  const text = `Was [the *lake* \\#1](${MOMENT}) cold? \`[no](${MOMENT})\` [other](https://example.org)\n\n> <${MOMENT}>`
  const found = getReflectionContextLinks(text)
  expect(found.map(({ label }) => label)).toEqual(['the lake #1', MOMENT])
  expect(found.map(({ start, end }) => text.slice(start, end))).toEqual([`[the *lake* \\#1](${MOMENT})`, `<${MOMENT}>`])
  const restOfText = `cold? \`[no](${MOMENT})\` [other](https://example.org)\n\n> ${MOMENT}`
  expect(stripReflectionContextLinks(text)).toBe(`Was the lake \\#1 ${restOfText}`)
  expect(stripReflectionContextLinks(text, new Map([[MOMENT, 2]]))).toBe(
    `Was the lake \\#1 (selected context 2) ${restOfText} (selected context 2)`,
  )
})
