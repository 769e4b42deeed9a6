// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { renderApp } from '../testing/render-app.tsx'

const pressKey = (key: string, init: KeyboardEventInit = {}) =>
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...init }))

async function openSettings(answers: Parameters<typeof renderApp>[1] = {}) {
  const window = renderApp(['/home', '/settings'], answers)
  await window.findByName('Back to app')
  const field = await vi.waitFor(() => {
    const found = document.querySelector<HTMLInputElement>('input[placeholder="Your name"]')
    if (!found) throw new Error('The settings show no name')
    return found
  })
  const typeName = (text: string) => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, text)
    field.dispatchEvent(new Event('input', { bubbles: true }))
  }
  const getSavedChanges = () => window.bridge.callsOf('db:settings:update').map(([change]) => change)
  return { ...window, typeName, getSavedChanges }
}

test('saves a name that was typed just before leaving, and shows it on the home page', async () => {
  const { typeName, getSavedChanges, getUrl: address } = await openSettings()
  typeName('Ada  ')
  await vi.waitFor(() => expect(document.querySelector<HTMLInputElement>('input')?.value).toBe('Ada  '))
  pressKey('Escape', { repeat: true })
  pressKey('Escape')
  await vi.waitFor(() => expect(address()).toBe('/home'))
  await vi.waitFor(() => expect(document.querySelector('h1')?.textContent).toContain(', Ada'))
  expect(getSavedChanges()).toEqual([{ display_name: 'Ada' }])
})

test('does not try to save a name again after an error until it is changed', async () => {
  const failToSave = vi.fn(() => {
    throw new Error('The journal is busy')
  })
  const { typeName, getSavedChanges, bridge } = await openSettings({ 'db:settings:update': failToSave })
  typeName('Ada')
  await vi.waitFor(() => expect(document.body.textContent).toContain('Could not save your name.'))
  document.querySelector('input')?.blur()
  await new Promise((resolve) => setTimeout(resolve, 700))
  expect(getSavedChanges()).toHaveLength(1)

  bridge.answer({ 'db:settings:update': (change) => ({ ...change }) as never })
  typeName('Ada ')
  await vi.waitFor(() => expect(getSavedChanges()).toHaveLength(2))
  expect(document.body.textContent).not.toContain('Could not save your name.')
})
