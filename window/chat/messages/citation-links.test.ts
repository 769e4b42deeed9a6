import { expect, test } from 'vitest'
import type { ReflectionCitation } from '#shared/citations.ts'
import {
  CITATION_LINK_PREFIX,
  citationMarkersToLinks,
  parseLegacyMomentLink,
  replyCopyText,
  urlAfterLinkText,
} from './citation-links.ts'

const momentSource = (key: string): ReflectionCitation => ({ key, type: 'moment', id: key, label: key, references: [] })
const sources = [momentSource('S1'), momentSource('S2')]

test.each([
  [
    'only the first marker of a source becomes a link',
    '[a](citation:S1), [b](citation:S1)',
    `[a](${CITATION_LINK_PREFIX}S1), b`,
  ],
  [
    'markers without a known source, or with several keys, become plain text',
    '[a](citation:S9) [b](citation:S1, S2)',
    'a b',
  ],
  [
    'Markdown syntax in a link text is escaped',
    '[a *b* ~c_](citation:S1)',
    `[a \\*b\\* \\~c\\_](${CITATION_LINK_PREFIX}S1)`,
  ],
  ['markers from earlier versions still work', '[[S2|a]] b[[S1]]', `[a](${CITATION_LINK_PREFIX}S2) b`],
  ['non-breaking spaces after "#" still make a heading', '##\u00a0\u00a0Title', '## Title'],
])('%s', (_case, text, expected) => {
  expect(citationMarkersToLinks(text, sources)).toBe(expected)
})

test('a copied reply contains no citation markers', () => {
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
])('a copied reply contains no links and shows their URLs: %s', (text, expected) => {
  expect(replyCopyText(text, [])).toBe(expected)
})

test('a URL is not repeated after a link text that is the same URL', () => {
  expect(urlAfterLinkText('https://example.org/K%C3%A4se%E2%80%9C', 'https://example.org/Käse“')).toBe('')
  expect(urlAfterLinkText('https://example.org/K%C3%A4se', 'https://example.org/')).toBe(
    ' (https://example.org/K%C3%A4se)',
  )
  expect(urlAfterLinkText('http://www.example.org/a', 'www.example.org/a')).toBe('')
  expect(urlAfterLinkText('https://example.org/page1', '1')).toBe(' (https://example.org/page1)')
})

test('copying a reply with thousands of nested links does not take minutes', () => {
  const text = `${'['.repeat(1500)}all${'](https://example.org)'.repeat(1500)}`
  expect(replyCopyText(text, [])).not.toContain('](')
}, 60_000)

test.each([
  ['http://journal/moment/a%20b/', 'a b'],
  ['https://journal/moment/%E0%A4%A', undefined],
  ['https://journal.example/moment/a', undefined],
  ['https://journal/moment/a/b', undefined],
])('parses links to moments from earlier versions: %s', (href, id) => {
  expect(parseLegacyMomentLink(href)?.id).toBe(id)
})
