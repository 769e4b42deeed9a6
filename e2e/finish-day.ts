/*
 * Finishes the open entry through the page's menu and confirms it, without waiting for the result.
 */
import type { Page } from 'playwright-core'

export async function finishDay(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'More page actions', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Finish entry' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Finish entry' }).click()
}
