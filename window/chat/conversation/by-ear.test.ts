/*
 * Checks what a screen reader can get from a long chat in the built page. `fillChat` prepares the
 * page with stored settings and fake database answers for 60 questions and 60 replies. The test
 * then opens that chat, waits for its rows, takes the accessibility tree through the browser's
 * devtools protocol, and compares names and text in it with the messages.
 */
import { expect, test } from 'vitest'
import { useBuiltPage } from '#dev/test-page.ts'

const openPage = await useBuiltPage('testing/page.html')

/** Runs in the page: 60 questions, each answer with a source of its own. */
function fillChat() {
  const messages = Array.from({ length: 60 }, (_, index) => {
    const source = {
      key: 'S1',
      type: 'moment',
      id: `m${index}`,
      label: `Walk ${index}`,
      date: '2026-01-02',
      references: [],
    }
    const said = {
      chat_id: 'c',
      message_kind: 'message',
      updated_at: `2026-01-01T00:${String(index).padStart(4, '0')}`,
    }
    // Each index gives a question and its reply, and `flat` turns the 60 pairs into 120 messages
    // in conversation order.
    return [
      { ...said, id: `q${index}`, role: 'user', content: `Question ${index}`, citations: null },
      { ...said, id: `a${index}`, role: 'assistant', content: `Answer ${index}`, citations: JSON.stringify([source]) },
    ]
  }).flat()
  // The sources panel has to be open, because the test looks for its buttons.
  localStorage.setItem('reflect.overviewOpen', 'true')
  Object.assign(globalThis, {
    fakeAnswers: {
      'db:chats:getById': () => ({ id: 'c', name: 'Walks', model: 'kimi-k3-1-pro', journal_memory_enabled: true }),
      'db:chatMessages:listByChatId': (_: string, page?: { before?: string }) => (page?.before ? [] : messages),
    },
  })
}

test('a screen reader gets a long chat whole, with who speaks, and all of its sources', async () => {
  const page = await openPage({ hash: '#/reflect?id=c', before: fillChat, viewport: { width: 1600, height: 800 } })
  // The tree below is a snapshot, so all 120 rows must be in the document before it is taken.
  await expect.poll(() => page.locator('[data-message-id]').count()).toBe(120)
  const devtools = await page.context().newCDPSession(page)
  const { nodes } = await devtools.send('Accessibility.getFullAXTree')
  const byId = new Map(nodes.map((node) => [node.nodeId, node]))
  type Node = (typeof nodes)[number]
  // Joins the text below a node in reading order. It stops at a `StaticText` node and takes its
  // name, so text in that node's children isn't added a second time.
  const textOf = (node: Node | undefined): string =>
    node?.role?.value === 'StaticText'
      ? node.name?.value
      : (node?.childIds ?? []).map((id) => textOf(byId.get(id))).join('')
  const withRole = (role: string) => nodes.filter((node) => node.role?.value === role)

  const heard = withRole('article').map((node) => `${node.name?.value}: ${textOf(node)}`)
  expect(heard).toHaveLength(120)
  expect(heard.slice(0, 2)).toEqual(['You: Question 0', 'Orvale: Answer 0'])
  // The pattern covers the whole string, so any extra words read out within a message would fail
  // here.
  expect(heard.filter((words) => /^(You: Question|Orvale: Answer) \d+$/.test(words))).toHaveLength(120)
  const sources = withRole('button').filter((node) => node.name?.value.startsWith('Open moment: Walk'))
  expect(sources).toHaveLength(60)
})
