import { expect, test } from 'vitest'
import { constrainEnrichmentAnchors, enrichmentAnchorCandidates } from './enrichment-anchors.ts'
import {
  applyMaterializedMomentThreadAnnotationCandidates,
  materializeMomentThreadAnnotations,
  sanitizeMomentThreadAnnotations,
} from './moment-thread-annotations.ts'
import { isSameMomentText, stripMomentThreadLinksFromMarkdown } from './moment-thread-links.ts'

const ORIGIN = 'https://thread.orvale.invalid'
const link = (text: string, ...ids: string[]) => `[${text}](${ORIGIN}/?${ids.map((id) => `id=${id}`).join('&')})`

test.each([
  ['an unknown key', 'To [[T1, T7|the sea]]', 'To [[T1|the sea]]', 1, 0],
  ['a second marker for the same thread', '[[T1|Ana]] and [[T1,T1|Ana]]', '[[T1|Ana]] and Ana', 0, 2],
  ['markers without words', 'Up [[T1]]early[[T2|  ]]', 'Up early  ', 2, 0],
  ['a marker inside another one', '[[T1|a [[T2|b]] c', 'a b c', 1, 0],
  ['an incomplete marker at the end of the text', 'With [[T2|Ana', 'With Ana', 1, 0],
  ['an incomplete marker at the end of a line', 'With [[T2|Ana\nhome', 'With [[T2|Ana\nhome', 0, 0],
])('corrects %s', (_case, text, content, invalidMarkerCount, duplicateKeyCount) => {
  const sanitized = sanitizeMomentThreadAnnotations(text, ['T1', 'T2', 'T01'])
  expect(sanitized).toMatchObject({ content, invalidMarkerCount, duplicateKeyCount })
})

test('converts markers to links, and restores the text when they are removed', () => {
  const threads = new Map([
    ['T1', 'a'],
    ['T2', 'b'],
  ])
  const text = materializeMomentThreadAnnotations('[[T1,T2|A *star]] in `[[T1|code]]`', threads)
  expect(text).toBe(`${link('A \\*star', 'a', 'b')} in \`code\``)
  expect(stripMomentThreadLinksFromMarkdown(text)).toBe('A \\*star in `code`')
  expect(isSameMomentText(text, 'A *star in `code`')).toBe(true)
  expect(stripMomentThreadLinksFromMarkdown(`a [note ${link('Ana', 'a')}`)).toBe('a [note Ana')
})

test.each([
  [
    'at the first occurrence in plain text',
    '`Ana` and **Ana** with Ana',
    ['Ana'],
    `\`Ana\` and **${link('Ana', '0')}** with Ana`,
    0,
    0,
  ],
  ['not inside a link or an image', '[Ana](https://a.b) ![Ana](c)', ['Ana'], null, 1, 0],
  ['not where another new link is', 'Ana Maria', ['Ana Maria', 'Maria'], link('Ana Maria', '0'), 1, 0],
  ['not right after "!", which would make it an image', 'Go!Ana! Ana!', ['Ana'], `Go!Ana! ${link('Ana', '0')}!`, 0, 0],
  ['not for a thread that is already linked', `${link('She', '0')} is Ana`, ['Ana'], null, 0, 1],
])('adds a link %s', (_case, text, anchors, linked, invalidAnnotationCount, duplicateThreadIdCount) => {
  const candidates = anchors.map((anchorText, index) => ({ threadId: String(index), anchorText }))
  const result = applyMaterializedMomentThreadAnnotationCandidates(text, candidates)
  expect(result).toEqual({ content: linked ?? text, invalidAnnotationCount, duplicateThreadIdCount })
})

test('the AI can only choose the whole name of a thread, as it is spelled in the text, and only once', () => {
  const threads = [{ name: null }, { name: ' Ana ' }, { name: 'C++' }]
  const text = "ana met Ana on Ana's trip to Anastasia, about C++."
  const lowerCaseAna = { thread_key: 'T2', anchor_text: 'ana' }
  const Ana = { thread_key: 'T2', anchor_text: 'Ana' }
  const cpp = { thread_key: 'T3', anchor_text: 'C++' }
  expect(enrichmentAnchorCandidates(text, threads)).toEqual([lowerCaseAna, Ana, cpp])
  const chosen = [Ana, Ana, { ...cpp, thread_key: 'T2' }, { ...lowerCaseAna, anchor_text: 'met' }]
  expect(constrainEnrichmentAnchors(text, threads, chosen)).toEqual([Ana])
})
