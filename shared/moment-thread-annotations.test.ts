import { expect, test } from 'vitest'
import { constrainEnrichmentAnchors, enrichmentAnchorCandidates } from './enrichment-anchors.ts'
import {
  applyMaterializedMomentThreadAnnotationCandidates,
  materializeMomentThreadAnnotations,
  sanitizeMomentThreadAnnotations,
} from './moment-thread-annotations.ts'
import { isSameMomentText, stripMomentThreadLinksFromMarkdown } from './moment-thread-links.ts'

const ORIGIN = 'https://thread.orvale.invalid'
const link = (words: string, ...ids: string[]) => `[${words}](${ORIGIN}/?${ids.map((id) => `id=${id}`).join('&')})`

test.each([
  ['an unknown key', 'To [[T1, T7|the sea]]', 'To [[T1|the sea]]', 1, 0],
  ['a second marker of one thread', '[[T1|Ana]] and [[T1,T1|Ana]]', '[[T1|Ana]] and Ana', 0, 2],
  ['no words', 'Up [[T1]]early[[T2|  ]]', 'Up early  ', 2, 0],
  ['a marker within another', '[[T1|a [[T2|b]] c', 'a b c', 1, 0],
  ['a text that breaks off', 'With [[T2|Ana', 'With Ana', 1, 0],
  ['a line that breaks off', 'With [[T2|Ana\nhome', 'With [[T2|Ana\nhome', 0, 0],
])('a text with markers: %s', (_case, text, content, invalidMarkerCount, duplicateKeyCount) => {
  const sanitized = sanitizeMomentThreadAnnotations(text, ['T1', 'T2', 'T01'])
  expect(sanitized).toMatchObject({ content, invalidMarkerCount, duplicateKeyCount })
})

test('markers become links that give the very text back', () => {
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
    'the first plain occurrence',
    '`Ana` and **Ana** with Ana',
    ['Ana'],
    `\`Ana\` and **${link('Ana', '0')}** with Ana`,
    0,
    0,
  ],
  ['not inside a link or an image', '[Ana](https://a.b) ![Ana](c)', ['Ana'], null, 1, 0],
  ['not over another link', 'Ana Maria', ['Ana Maria', 'Maria'], link('Ana Maria', '0'), 1, 0],
  ['nor right behind "!", which would go', 'Go!Ana! Ana!', ['Ana'], `Go!Ana! ${link('Ana', '0')}!`, 0, 0],
  ['nor for a thread that has one', `${link('She', '0')} is Ana`, ['Ana'], null, 0, 1],
])('words become a link: %s', (_case, text, anchors, linked, invalidAnnotationCount, duplicateThreadIdCount) => {
  const candidates = anchors.map((anchorText, index) => ({ threadId: String(index), anchorText }))
  const result = applyMaterializedMomentThreadAnnotationCandidates(text, candidates)
  expect(result).toEqual({ content: linked ?? text, invalidAnnotationCount, duplicateThreadIdCount })
})

test('only a whole name can be chosen, as it is written, and once', () => {
  const threads = [{ name: null }, { name: ' Ana ' }, { name: 'C++' }]
  const text = "ana met Ana on Ana's trip to Anastasia, about C++."
  const ana = { thread_key: 'T2', anchor_text: 'ana' }
  const Ana = { thread_key: 'T2', anchor_text: 'Ana' }
  const cpp = { thread_key: 'T3', anchor_text: 'C++' }
  expect(enrichmentAnchorCandidates(text, threads)).toEqual([ana, Ana, cpp])
  const chosen = [Ana, Ana, { ...cpp, thread_key: 'T2' }, { ...ana, anchor_text: 'met' }]
  expect(constrainEnrichmentAnchors(text, threads, chosen)).toEqual([Ana])
})
