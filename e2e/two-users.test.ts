/**
 * Tests two users of the same computer. The second one must not use the services of the first one, which would store
 * the new account in the first user's home folder.
 */

import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'

test('tells the second user who has Orvale open, and exits', async () => {
  const services = createServer((_request, response) => response.setHeader('x-orvale-local-service', 'ben').end())
  await once(services.listen(54321, '127.0.0.1'), 'listening')
  onTestFinished(() => void services.close())
  const env = { ...process.env, HOME: tmpdir(), USERPROFILE: tmpdir() }
  const start = promisify(execFile)(process.execPath, ['dist/node/dev/services.js'], { env })
  await expect(start).rejects.toMatchObject({ code: 1, stderr: expect.stringContaining('open already for ben') })
})
