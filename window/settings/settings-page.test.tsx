// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { openWindow } from '../testing/open-window.tsx'

const press = (key: string, init: KeyboardEventInit = {}) =>
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...init }))

async function openSettings(answers: Parameters<typeof openWindow>[1] = {}) {
  const window = openWindow(['/home', '/settings'], answers)
  await window.find('Back to app')
  const field = await vi.waitFor(() => {
    const found = document.querySelector<HTMLInputElement>('input[placeholder="Your name"]')
    if (!found) throw new Error('The settings show no name')
    return found
  })
  const type = (text: string) => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, text)
    field.dispatchEvent(new Event('input', { bubbles: true }))
  }
  const saves = () => window.bridge.callsOf('db:settings:update').map(([change]) => change)
  return { ...window, type, saves }
}

test('a name that is typed as one leaves is saved, and greets at once', async () => {
  const { type, saves, address } = await openSettings()
  type('Ada  ')
  await vi.waitFor(() => expect(document.querySelector<HTMLInputElement>('input')?.value).toBe('Ada  '))
  press('Escape', { repeat: true })
  press('Escape')
  await vi.waitFor(() => expect(address()).toBe('/home'))
  await vi.waitFor(() => expect(document.querySelector('h1')?.textContent).toContain(', Ada'))
  expect(saves()).toEqual([{ display_name: 'Ada' }])
})

test('a name that could not be saved waits for a change', async () => {
  const refuse = vi.fn(() => {
    throw new Error('The journal is busy')
  })
  const { type, saves, bridge } = await openSettings({ 'db:settings:update': refuse })
  type('Ada')
  await vi.waitFor(() => expect(document.body.textContent).toContain('Could not save your name.'))
  document.querySelector('input')?.blur()
  await new Promise((resolve) => setTimeout(resolve, 700))
  expect(saves()).toHaveLength(1)

  bridge.answer({ 'db:settings:update': (change) => ({ ...change }) as never })
  type('Ada ')
  await vi.waitFor(() => expect(saves()).toHaveLength(2))
  expect(document.body.textContent).not.toContain('Could not save your name.')
})
