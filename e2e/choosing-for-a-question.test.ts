/** Somebody points a question to what their journal knows, and chooses who answers. */

import { expect, test } from 'vitest'
import { readAiRequests, useApplication } from './application.ts'
import { openNewJournal } from './new-journal.ts'

const orvale = useApplication()

const composer = () => orvale.page.getByRole('textbox', { name: 'Message' })
const press = (name: string, role: 'button' | 'menuitem' = 'button') =>
  orvale.page.getByRole(role, { name, exact: true }).click()
/**
 * Other kinds of requests may come after a reply, so this looks from the end for the last one of
 * kind 'reply'. The whole request becomes text, so a test can look for words wherever they stand
 * in it.
 */
const lastAsked = async () => JSON.stringify((await readAiRequests()).findLast(({ kind }) => kind === 'reply'))

/**
 * Takes the copy button as the sign that an answer is there. Both uses are the first answer of
 * their conversation, so no older button can satisfy the wait.
 */
const hearAnswer = () => orvale.page.getByRole('button', { name: 'Copy as markdown' }).last().waitFor()

test('what was said elsewhere under an odd name is read by the AI, in the voice of a persona', async () => {
  const { page } = orvale
  await openNewJournal(page)
  await page.getByRole('link', { name: 'Chat' }).click()
  await composer().click()
  await page.keyboard.type('Is the cold lake a good place?')
  await page.keyboard.press('Enter')
  await hearAnswer()
  // Puts a closing bracket into the name, a sign that could be taken for the end of a reference.
  await page.evaluate(`database.chats.list().then(([chat]) => database.chats.rename(chat.id, { name: 'cold] lake' }))`)
  await page.getByRole('navigation', { name: 'breadcrumb' }).getByRole('link', { name: 'Chat' }).click()
  await press('Chat settings')
  await page.getByRole('menuitem', { name: 'Persona' }).click()
  await press('Manage personas', 'menuitem')
  await press('Create persona')
  await page.getByLabel('Name').fill('Old friend')
  await page.getByLabel('Instructions').fill('Speak as one who was there.')
  await press('Save persona')

  await composer().click()
  await page.keyboard.type('What of @cold')
  // The first Enter picks this option. Pressed before the list is there, it would not choose the
  // conversation.
  await page.getByRole('option', { name: /^cold] lake, Chat/ }).waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.type('?')
  await page.keyboard.press('Enter')
  await hearAnswer()
  const heard = await lastAsked()
  // This sentence was typed only in the first conversation, so it can have reached the request
  // only through the mention.
  expect(heard).toContain('Is the cold lake a good place?')
  expect(heard).toContain('Speak as one who was there.')
})

test('without its persona a conversation goes on with the default one', async () => {
  const { page } = orvale
  await press('Chat settings')
  // The persona is still chosen for the open conversation, so it is deleted while in use.
  await page.getByRole('menuitem', { name: 'Persona Old friend' }).click()
  await press('Manage personas', 'menuitem')
  await press('Delete Old friend')
  await press('Delete persona')
  await page.keyboard.press('Escape')
  await press('Chat settings')
  await page.getByRole('menuitem', { name: 'Persona Default' }).waitFor()
})
