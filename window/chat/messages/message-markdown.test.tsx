// @vitest-environment happy-dom
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test, vi } from 'vitest'
import type { ReflectionCitation } from '#shared/citations.ts'
import { InlineCitationMarkdown, PromptMarkdown, ReplyMarkdown } from './message-markdown.tsx'

vi.mock('../../frame/peek/peek-navigation.tsx', () => ({ useDetailPeekNavigation: () => ({}) }))

const citations: ReflectionCitation[] = [
  { key: 'S1', type: 'moment', id: 'm', label: 'Lake', references: [] },
  { key: 'S2', type: 'entry', id: 'e', label: 'Undated', references: [] },
]

function read(element: Parameters<typeof renderToStaticMarkup>[0]) {
  const page = document.createElement('div')
  page.innerHTML = renderToStaticMarkup(element)
  const texts = (selector: string) => [...page.querySelectorAll(selector)].map(({ textContent }) => textContent)
  return {
    text: page.textContent,
    links: texts('a'),
    sources: texts('[role=button]'),
    loads: texts('img, script, iframe'),
  }
}

test('a reply leads into the journal and nowhere else, loads nothing, and loses no word', () => {
  const content =
    'At [the lake](citation:S1), [some day](citation:S2): <the end> [site](https://docs.google.com/?d=Ana) https://example.org [run](javascript:x) [up](#top) ![A picture](https://example.org/a.png)'
  expect(read(<ReplyMarkdown content={content} citations={citations} />)).toEqual({
    text: 'At Moment: the lake, some day: <the end> site (https://docs.google.com/?d=Ana) https://example.org run up A picture',
    links: [],
    sources: ['Moment: the lake'],
    loads: [],
  })
})

test.each(['> ', '>', '1. ', '- 8) '])('a model that writes "%s" for ever takes no page down', (marker) => {
  const loop = marker.repeat(3000).trim()
  expect(read(<ReplyMarkdown content={`It was\n\n${loop}`} citations={[]} />).text).toBe(`It was\n${loop}`)
})

test('a prompt shows its sources, and the words of what is none', () => {
  const link = (words: string, path: string) => `[${words}](https://context.orvale.invalid/${path})`
  const content = `${link('Ana', 'thread/t')} and ${link('this', 'thread/t/u/v')} in <the lake>`
  const { text, sources, links } = read(<PromptMarkdown content={content} />)
  expect([text, sources, links]).toEqual(['Thread: Ana and this in <the lake>', ['Thread: Ana'], []])
})

test('a paragraph of a chapter has no element of its own', () => {
  const markup = renderToStaticMarkup(<InlineCitationMarkdown content="# *One* `day`" citations={[]} />)
  expect(markup).toBe('<em>One</em> day')
  for (const beginning of ['24. Dezember', '- 5 °C', '8) Rain']) {
    expect(read(<InlineCitationMarkdown content={beginning} citations={[]} />).text).toBe(beginning)
  }
})

test('lines that begin with dates keep their days', () => {
  const markup = renderToStaticMarkup(<PromptMarkdown content={'- 8. Mai\n\n24. Dezember\n31. Dezember'} />)
  expect(markup.match(/(?<=<li value=")\d+/g)).toEqual(['8', '24', '31'])
})

test('tasks in a prompt, as earlier versions sent them, keep their boxes', () => {
  const markup = renderToStaticMarkup(<PromptMarkdown content={'* [x] Bread\n* [ ] Milk'} />)
  expect(markup.match(/<input[^>]*>/g)?.map((box) => box.includes('checked'))).toEqual([true, false])
})
