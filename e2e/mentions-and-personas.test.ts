/** Tests prompts that mention another chat, and replies with the instructions of a persona. */

import { expect, test } from 'vitest'
import { readAiRequests, startApplicationForTests } from './application.ts'
import { openNewJournal } from './new-journal.ts'

const orvale = startApplicationForTests()

const composer = () => orvale.page.getByRole('textbox', { name: 'Message' })
const click = (name: string, role: 'button' | 'menuitem' = 'button') =>
  orvale.page.getByRole(role, { name, exact: true }).click()
const getLastPrompt = async () => JSON.stringify((await readAiRequests()).findLast(({ kind }) => kind === 'reply'))

const waitForReply = () => orvale.page.getByRole('button', { name: 'Copy as markdown' }).last().waitFor()

test('the AI gets the text of a mentioned chat with a bracket in its name, and the instructions of the persona', async () => {
  const { page } = orvale
  await openNewJournal(page)
  await page.getByRole('link', { name: 'Chat' }).click()
  await composer().click()
  await page.keyboard.type('Is the cold lake a good place?')
  await page.keyboard.press('Enter')
  await waitForReply()
  await page.evaluate(`database.chats.list().then(([chat]) => database.chats.rename(chat.id, { name: 'cold] lake' }))`)
  await page.getByRole('navigation', { name: 'breadcrumb' }).getByRole('link', { name: 'Chat' }).click()
  await click('Chat settings')
  await page.getByRole('menuitem', { name: 'Persona' }).click()
  await click('Manage personas', 'menuitem')
  await click('Create persona')
  await page.getByLabel('Name').fill('Old friend')
  await page.getByLabel('Instructions').fill('Speak as one who was there.')
  await click('Save persona')

  await composer().click()
  await page.keyboard.type('What of @cold')
  await page.getByRole('option', { name: /^cold] lake, Chat/ }).waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.type('?')
  await page.keyboard.press('Enter')
  await waitForReply()
  const sentPrompt = await getLastPrompt()
  expect(sentPrompt).toContain('Is the cold lake a good place?')
  expect(sentPrompt).toContain('Speak as one who was there.')
})

test('a chat whose persona was deleted continues with the default persona', async () => {
  const { page } = orvale
  await click('Chat settings')
  await page.getByRole('menuitem', { name: 'Persona Old friend' }).click()
  await click('Manage personas', 'menuitem')
  await click('Delete Old friend')
  await click('Delete persona')
  await page.keyboard.press('Escape')
  await click('Chat settings')
  await page.getByRole('menuitem', { name: 'Persona Default' }).waitFor()
})
