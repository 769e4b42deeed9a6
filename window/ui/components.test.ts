import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, test } from 'vitest'
import { useBuiltPage } from '#dev/test-page.ts'

const openPage = await useBuiltPage('ui/gallery.html')
let page: Page

beforeEach(async () => {
  page = await openPage()
  return () => page.close()
})

describe('Escape in a dialog', () => {
  const dialog = () => page.getByRole('dialog', { name: 'Sign in again' })
  beforeEach(() => page.getByRole('button', { name: 'Dialog', exact: true }).click())

  test('closes the dialog only if no control has used the key itself', async () => {
    await dialog().getByPlaceholder('Escape clears this').fill('words')
    await page.keyboard.press('Escape')
    await page.waitForTimeout(100)
    expect(await dialog().isVisible()).toBe(true)
    expect(await dialog().getByPlaceholder('Escape clears this').inputValue()).toBe('')

    await page.keyboard.press('Escape')
    await dialog().waitFor({ state: 'detached' })
  })

  test('closes the dialog even if a control stops the event', async () => {
    await dialog().getByPlaceholder('Stops the Escape event').press('Escape')
    await dialog().waitFor({ state: 'detached' })
  })

  test('closes only the list that is open in front of the dialog', async () => {
    await dialog().getByRole('combobox').press('Enter')
    await page.getByRole('option', { name: 'Dark' }).press('Escape')
    await page.getByRole('listbox').waitFor({ state: 'detached' })
    await page.waitForTimeout(100)
    expect(await dialog().isVisible()).toBe(true)
  })
})

test('describes a field by its error message until the value is valid', async () => {
  const email = page.getByLabel('Email')
  await page.getByRole('button', { name: 'Submit' }).click()
  const message = page.getByText('Please enter a valid email address')
  await message.waitFor()
  expect(await email.getAttribute('aria-invalid')).toBe('true')
  expect(await email.getAttribute('aria-describedby')).toContain(await message.getAttribute('id'))

  await email.fill('mira@example.com')
  await message.waitFor({ state: 'detached' })
  expect(await email.getAttribute('aria-invalid')).toBe('false')
})

test('selects several languages with the keyboard, and shows their names before the list was ever opened', async () => {
  const languages = page.getByRole('combobox', { name: 'Languages', exact: true })
  expect(await languages.textContent()).toBe('English (US), French')

  await languages.press('Enter')
  await page.getByPlaceholder('Search languages...').fill('dut')
  await page.keyboard.press('Enter')
  await page.getByPlaceholder('Search languages...').fill('english')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')
  expect(await languages.textContent()).toBe('French, Dutch')
})

test('clears a single selection when the same value is chosen again', async () => {
  const language = page.getByRole('combobox', { name: 'One language' })
  for (const shown of ['French', 'One at most']) {
    await language.press('Enter')
    await page.getByRole('option', { name: 'French' }).click()
    await page.getByRole('listbox').waitFor({ state: 'detached' })
    expect(await language.textContent()).toBe(shown)
  }
})

test('draws all still gradients with one WebGL context, and releases it with the last gradient', async () => {
  await page.addInitScript(() => {
    const counts = { made: 0, lost: 0 }
    Object.assign(window, { counts })
    const getContext = HTMLCanvasElement.prototype.getContext
    HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, kind: string, options?: unknown) {
      if (kind === 'webgl2') {
        counts.made += 1
        this.addEventListener('webglcontextlost', () => {
          counts.lost += 1
        })
      }
      return getContext.call(this, kind, options)
    } as typeof getContext
  })
  await page.reload()
  const readCounts = () => page.evaluate(() => Reflect.get(window, 'counts'))
  // The gallery shows one moving gradient and four still ones.
  await page.getByRole('button', { name: 'Hide gradients' }).click()
  await expect.poll(readCounts).toEqual({ made: 2, lost: 2 })
})
