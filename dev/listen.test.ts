import { execFile } from 'node:child_process'
import { createServer } from 'node:http'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { isFromThisUser, listen } from './listen.ts'

const canRunAsOtherUser = process.platform === 'linux' && process.getuid?.() === 0

test.runIf(canRunAsOtherUser)('recognises requests of other users of this computer', async () => {
  const service = await listen(
    createServer((request, response) => response.end(isFromThisUser(request) ? 'own' : 'foreign')),
    0,
  )
  const sendRequestAs = async (uid: number, host: string) => {
    const options = JSON.stringify({ host, port: new URL(service.url).port, headers: { host: '127.0.0.1' } })
    const program = `require('http').get(${options}, (response) => response.pipe(process.stdout))`
    return (await promisify(execFile)(process.execPath, ['-e', program], { uid })).stdout
  }
  for (const host of ['127.0.0.1', '::ffff:127.0.0.1']) {
    expect([await sendRequestAs(0, host), await sendRequestAs(65534, host)]).toEqual(['own', 'foreign'])
  }
  await service.close()
})
