import { execFile } from 'node:child_process'
import { createServer } from 'node:http'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { isFromHere, listen } from './listen.ts'

const canPlayAnother = process.platform === 'linux' && process.getuid?.() === 0

test.runIf(canPlayAnother)('a request of another user of this computer is known', async () => {
  const service = await listen(
    createServer((request, response) => response.end(isFromHere(request) ? 'own' : 'foreign')),
    0,
  )
  const askAs = async (uid: number, host: string) => {
    const options = JSON.stringify({ host, port: new URL(service.url).port, headers: { host: '127.0.0.1' } })
    const ask = `require('http').get(${options}, (answer) => answer.pipe(process.stdout))`
    return (await promisify(execFile)(process.execPath, ['-e', ask], { uid })).stdout
  }
  for (const host of ['127.0.0.1', '::ffff:127.0.0.1'])
    expect([await askAs(0, host), await askAs(65534, host)]).toEqual(['own', 'foreign'])
  await service.close()
})
