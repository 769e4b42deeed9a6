import { type ChildProcess, fork } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { bundleProgram } from '../bundled-program.ts'
import type { DeviceActions, DeviceSettings } from './device.test-program.ts'

type Actions = Omit<DeviceActions, 'begin'>

/** A process with a home of its own. `device.test-program.ts` and `person.ts` say what it can do. */
export type Device = {
  [Name in keyof Actions]: Actions[Name] extends (...args: infer Args) => infer Answer
    ? (...args: Args) => Promise<Awaited<Answer>>
    : never
} & {
  /** With a new home, and an empty journal in it. */
  begin(settings: DeviceSettings): Promise<void>
  /** Ends the process at once, whatever it is doing, and starts it again with the same journal. */
  killAndStart(): Promise<void>
  close(): void
}

const bundled = bundleProgram(join(import.meta.dirname, 'device.test-program.ts'))

export async function startDevice(): Promise<Device> {
  const program = await bundled
  const waiting = new Map<number, { resolve: (result: never) => void; reject: (error: Error) => void }>()
  let asked = 0
  let child = await start()
  let home = ''
  let settings: DeviceSettings

  async function start(): Promise<ChildProcess> {
    const process = fork(program, { execArgv: ['--enable-source-maps'], serialization: 'advanced' })
    await new Promise<void>((resolve, reject) => {
      process.once('message', () => resolve())
      process.once('exit', (code) => reject(new Error(`The device ended with ${code}`)))
    })
    process.on('message', ({ id, result, error }: { id: number; result: never; error?: string }) => {
      if (error === undefined) waiting.get(id)?.resolve(result)
      else waiting.get(id)?.reject(new Error(error))
      waiting.delete(id)
    })
    return process
  }

  const ask = (action: string, args: unknown[]) =>
    new Promise<never>((resolve, reject) => {
      const id = ++asked
      waiting.set(id, { resolve, reject })
      child.send({ id, action, args })
    })

  async function kill() {
    const gone = new Promise((resolve) => child.once('exit', resolve))
    child.kill('SIGKILL')
    await gone
    for (const { reject } of waiting.values()) reject(new Error('The device was killed'))
    waiting.clear()
  }

  const removeHome = () => home && rmSync(home, { recursive: true, force: true })
  const own: Pick<Device, 'begin' | 'setClock' | 'killAndStart' | 'close'> = {
    async begin(given) {
      const last = home
      settings = given
      home = mkdtempSync(join(tmpdir(), 'orvale-device-'))
      await ask('begin', [settings, home])
      if (last) rmSync(last, { recursive: true, force: true })
    },
    async setClock(clockOffsetMs) {
      settings = { ...settings, clockOffsetMs }
      await ask('setClock', [clockOffsetMs])
    },
    async killAndStart() {
      await kill()
      child = await start()
      await ask('begin', [settings, home])
    },
    close() {
      child.kill('SIGKILL')
      removeHome()
    },
  }
  return new Proxy(own as Device, {
    get: (_, name: string) => {
      if (name === 'then') return undefined // or it would pass for a promise
      return own[name as keyof typeof own] ?? ((...args: unknown[]) => ask(name, args))
    },
  })
}
