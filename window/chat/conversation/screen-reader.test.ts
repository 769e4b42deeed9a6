import { expect, test } from 'vitest'
import { useBuiltPage } from '#dev/test-page.ts'

const openPage = await useBuiltPage('testing/page.html')

/** Fills the fake journal with 60 prompts and replies, each with its own source. This function runs in the browser. */
function createLongChat() {
  const messages = Array.from({ length: 60 }, (_, index) => {
    const source = {
      key: 'S1',
      type: 'moment',
      id: `m${index}`,
      label: `Walk ${index}`,
      date: '2026-01-02',
      references: [],
    }
    const sharedFields = {
      chat_id: 'c',
      message_kind: 'message',
      updated_at: `2026-01-01T00:${String(index).padStart(4, '0')}`,
    }
    return [
      { ...sharedFields, id: `q${index}`, role: 'user', content: `Question ${index}`, citations: null },
      {
        ...sharedFields,
        id: `a${index}`,
        role: 'assistant',
        content: `Answer ${index}`,
        citations: JSON.stringify([source]),
      },
    ]
  }).flat()
  localStorage.setItem('reflect.overviewOpen', 'true')
  Object.assign(globalThis, {
    fakeAnswers: {
      'db:chats:getById': () => ({ id: 'c', name: 'Walks', model: 'kimi-k3-1-pro', journal_memory_enabled: true }),
      'db:chatMessages:listByChatId': (_: string, page?: { before?: string }) => (page?.before ? [] : messages),
    },
  })
}

test('screen readers get all messages of a long chat, with their authors and sources', async () => {
  const page = await openPage({
    hash: '#/reflect?id=c',
    before: createLongChat,
    viewport: { width: 1600, height: 800 },
  })
  await expect.poll(() => page.locator('[data-message-id]').count()).toBe(120)
  const devtools = await page.context().newCDPSession(page)
  const { nodes } = await devtools.send('Accessibility.getFullAXTree')
  const nodeById = new Map(nodes.map((node) => [node.nodeId, node]))
  type Node = (typeof nodes)[number]
  const getText = (node: Node | undefined): string =>
    node?.role?.value === 'StaticText'
      ? node.name?.value
      : (node?.childIds ?? []).map((id) => getText(nodeById.get(id))).join('')
  const findByRole = (role: string) => nodes.filter((node) => node.role?.value === role)

  const spokenMessages = findByRole('article').map((node) => `${node.name?.value}: ${getText(node)}`)
  expect(spokenMessages).toHaveLength(120)
  expect(spokenMessages.slice(0, 2)).toEqual(['You: Question 0', 'Orvale: Answer 0'])
  expect(spokenMessages.filter((text) => /^(You: Question|Orvale: Answer) \d+$/.test(text))).toHaveLength(120)
  const sources = findByRole('button').filter((node) => node.name?.value.startsWith('Open moment: Walk'))
  expect(sources).toHaveLength(60)
})
