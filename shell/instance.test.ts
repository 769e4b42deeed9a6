import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, statSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { afterEach, expect, test } from 'vitest'

const running: ChildProcess[] = []
afterEach(() => running.splice(0).map((child) => child.kill('SIGKILL')))

const newFolder = () => mkdtempSync(join(tmpdir(), 'instance-'))

function start(folder: string, ...args: string[]) {
  const child = spawn(process.execPath, ['--import', 'tsx', 'shell/instance.test-program.ts', folder, ...args])
  running.push(child)
  const lines = createInterface(child.stdout)[Symbol.asyncIterator]()
  return { child, next: async () => JSON.parse((await lines.next()).value) }
}

test('runs one of several simultaneous starts, which receives the arguments of the others', async () => {
  const folder = join(newFolder(), 'longer than the address of a socket may be '.repeat(3))
  const starts = ['orvale://a?b=1&c=é', '--flag', 'orvale://d'].map((argument) => ({
    argument,
    ...start(folder, argument),
  }))
  const answers = await Promise.all(starts.map(async (one) => ({ ...one, answer: await one.next() })))

  const first = answers.filter(({ answer }) => answer.first)
  const others = answers.filter(({ answer }) => !answer.first)
  expect(first).toHaveLength(1)
  const received = [await first[0]?.next(), await first[0]?.next()].map(({ laterArgs }) => laterArgs[0])
  expect(received.sort()).toEqual(others.map(({ argument }) => argument).sort())
})

test('starts again after a crash, and ignores malformed messages', async () => {
  const folder = newFolder()
  const crashing = start(folder)
  expect(await crashing.next()).toEqual({ first: true })
  expect(statSync(folder).mode & 0o777).toBe(0o700)
  crashing.child.kill('SIGKILL')
  await once(crashing.child, 'exit')

  const next = start(folder)
  expect(await next.next()).toEqual({ first: true })
  for (const message of ['["cut o', '{}\n', 'null\n', '[1]\n']) {
    await once(connect(join(folder, 'instance.sock')).end(message), 'close')
  }
  expect(await start(folder, 'later').next()).toEqual({ first: false })
  expect(await next.next()).toEqual({ laterArgs: ['later'] })
})
