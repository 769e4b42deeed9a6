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

function renderElement(element: Parameters<typeof renderToStaticMarkup>[0]) {
  const container = document.createElement('div')
  container.innerHTML = renderToStaticMarkup(element)
  const texts = (selector: string) => [...container.querySelectorAll(selector)].map(({ textContent }) => textContent)
  return {
    text: container.textContent,
    links: texts('a'),
    sources: texts('[role=button]'),
    loadingElements: texts('img, script, iframe'),
  }
}

test('a reply only links to the journal, loads nothing, and keeps all of its text', () => {
  const content =
    'At [the lake](citation:S1), [some day](citation:S2): <the end> [site](https://docs.google.com/?d=Ana) https://example.org [run](javascript:x) [up](#top) ![A picture](https://example.org/a.png)'
  expect(renderElement(<ReplyMarkdown content={content} citations={citations} />)).toEqual({
    text: 'At Moment: the lake, some day: <the end> site (https://docs.google.com/?d=Ana) https://example.org run up A picture',
    links: [],
    sources: ['Moment: the lake'],
    loadingElements: [],
  })
})

test.each(['> ', '>', '1. ', '- 8) '])(
  'a reply in which the model repeats "%s" endlessly can still be shown',
  (marker) => {
    const repeatedMarkers = marker.repeat(3000).trim()
    expect(renderElement(<ReplyMarkdown content={`It was\n\n${repeatedMarkers}`} citations={[]} />).text).toBe(
      `It was\n${repeatedMarkers}`,
    )
  },
)

test('a prompt shows links to the journal, and the text of invalid ones', () => {
  const contextLink = (linkText: string, path: string) => `[${linkText}](https://context.orvale.invalid/${path})`
  const content = `${contextLink('Ana', 'thread/t')} and ${contextLink('this', 'thread/t/u/v')} in <the lake>`
  const { text, sources, links } = renderElement(<PromptMarkdown content={content} />)
  expect([text, sources, links]).toEqual(['Thread: Ana and this in <the lake>', ['Thread: Ana'], []])
})

test('a paragraph of a chapter is rendered without <p>, and never as a list', () => {
  const markup = renderToStaticMarkup(<InlineCitationMarkdown content="# *One* `day`" citations={[]} />)
  expect(markup).toBe('<em>One</em> day')
  for (const text of ['24. Dezember', '- 5 °C', '8) Rain']) {
    expect(renderElement(<InlineCitationMarkdown content={text} citations={[]} />).text).toBe(text)
  }
})

test('lines that begin with a date keep the day, although they are shown as a list', () => {
  const markup = renderToStaticMarkup(<PromptMarkdown content={'- 8. Mai\n\n24. Dezember\n31. Dezember'} />)
  expect(markup.match(/(?<=<li value=")\d+/g)).toEqual(['8', '24', '31'])
})

test('tasks in prompts from earlier versions are shown with checkboxes', () => {
  const markup = renderToStaticMarkup(<PromptMarkdown content={'* [x] Bread\n* [ ] Milk'} />)
  expect(markup.match(/<input[^>]*>/g)?.map((box) => box.includes('checked'))).toEqual([true, false])
})
