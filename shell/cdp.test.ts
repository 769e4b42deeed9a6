import { PassThrough } from 'node:stream'
import { expect, test, vi } from 'vitest'
import { Cdp } from './cdp.ts'

test('reads the messages after an event whose listener throws', async () => {
  const input = new PassThrough()
  const cdp = new Cdp(new PassThrough(), input)
  const thrown = vi.spyOn(globalThis, 'queueMicrotask').mockImplementation(() => {})
  cdp.on('Runtime.bindingCalled', () => {
    throw new Error('What is this?')
  })
  const answer = cdp.send('Browser.getVersion')
  input.write('{"method":"Runtime.bindingCalled","params":{}}\0{"id":1,"result":"156"}\0{"method":"a')
  expect(await answer).toBe('156')
  const next = new Promise((resolve) => cdp.on('abc', resolve))
  input.write('bc","params":7}\0')
  expect(await next).toBe(7)
  expect(thrown).toHaveBeenCalledOnce() // the listener's error is reported there
})
