import { expect, test } from 'vitest'
import type { ReflectionCitation } from '#shared/citations.ts'
import {
  CITATION_LINK_PREFIX,
  citationMarkersToLinks,
  parseLegacyMomentLink,
  replyCopyText,
  shownAddress,
} from './citation-links.ts'

const source = (key: string): ReflectionCitation => ({ key, type: 'moment', id: key, label: key, references: [] })
const sources = [source('S1'), source('S2')]

test.each([
  ['a source is linked once', '[a](citation:S1), [b](citation:S1)', `[a](${CITATION_LINK_PREFIX}S1), b`],
  ['one that is not there leaves its words', '[a](citation:S9) [b](citation:S1, S2)', 'a b'],
  ['words stay as they are written', '[a *b* ~c_](citation:S1)', `[a \\*b\\* \\~c\\_](${CITATION_LINK_PREFIX}S1)`],
  ['the older forms are still read', '[[S2|a]] b[[S1]]', `[a](${CITATION_LINK_PREFIX}S2) b`],
  ['a hard space makes a heading all the same', '##\u00a0\u00a0Title', '## Title'],
])('%s', (_case, text, expected) => {
  expect(citationMarkersToLinks(text, sources)).toBe(expected)
})

test('a copied reply holds no mark of its sources', () => {
  expect(replyCopyText('**At** [the lake](citation:S1), [[S2|late]] [[S1]]and [gone](citation:S7)', sources)).toBe(
    '**At** the lake, late and gone',
  )
})

test.each([
  ['[**all** of [it]](https://example.org/?d=Ana "more")', '**all** of [it] (https://example.org/?d=Ana)'],
  ['[two\nlines](<HTTPS://example.org/a b>)', 'two\nlines (HTTPS://example.org/a%20b)'],
  ['[[a](https://example.org)](&#x68;ttp://example.org)', 'a (https://example.org) (http://example.org)'],
  ['![a [photo]](https://example.org/a.png), [mail](mailto:ana@example.org)', 'a \\[photo\\], mail'],
  ['<https://example.org>, [https://example.org](https://example.org)', 'https://example.org, https://example.org'],
  ['```\n[all](https://example.org)\n```', '```\n[all](https://example.org)\n```'],
  ['    [all](https://example.org)', '    [all] (https://example.org)'],
])('a copied reply hides no address: %s', (text, expected) => {
  expect(replyCopyText(text, [])).toBe(expected)
})

test('an address that is its own text is shown once', () => {
  expect(shownAddress('https://example.org/K%C3%A4se%E2%80%9C', 'https://example.org/Käse“')).toBe('')
  expect(shownAddress('https://example.org/K%C3%A4se', 'https://example.org/')).toBe(' (https://example.org/K%C3%A4se)')
})

test('a copied reply does not keep the page waiting for links within links', () => {
  const text = `${'['.repeat(1500)}all${'](https://example.org)'.repeat(1500)}`
  expect(replyCopyText(text, [])).not.toContain('](')
}, 60_000)

test.each([
  ['http://journal/moment/a%20b/', 'a b'],
  ['https://journal/moment/%E0%A4%A', undefined],
  ['https://journal.example/moment/a', undefined],
  ['https://journal/moment/a/b', undefined],
])('an older link to a moment: %s', (href, id) => {
  expect(parseLegacyMomentLink(href)?.id).toBe(id)
})
