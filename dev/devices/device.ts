import { type ChildProcess, fork } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { bundleProgram } from '../bundled-program.ts'
import type { DeviceActions, DeviceSettings } from './device.test-program.ts'

type Actions = Omit<DeviceActions, 'begin'>

/**
 * A simulated device: a process with its own home folder and journal. Its functions are in `device.test-program.ts` and
 * `user-actions.ts`, and are called in that process.
 */
export type Device = {
  [Name in keyof Actions]: Actions[Name] extends (...args: infer Args) => infer Answer
    ? (...args: Args) => Promise<Awaited<Answer>>
    : never
} & {
  /** Opens an empty journal in a new home folder. */
  begin(settings: DeviceSettings): Promise<void>
  /** Kills the process, whatever it is doing, and starts it again with the same journal. */
  killAndStart(): Promise<void>
  close(): void
}

const bundled = bundleProgram(join(import.meta.dirname, 'device.test-program.ts'))

export async function startDevice(): Promise<Device> {
  const program = await bundled
  const pendingCalls = new Map<number, { resolve: (result: never) => void; reject: (error: Error) => void }>()
  let lastId = 0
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
      if (error === undefined) pendingCalls.get(id)?.resolve(result)
      else pendingCalls.get(id)?.reject(new Error(error))
      pendingCalls.delete(id)
    })
    return process
  }

  const callDevice = (action: string, args: unknown[]) =>
    new Promise<never>((resolve, reject) => {
      const id = ++lastId
      pendingCalls.set(id, { resolve, reject })
      child.send({ id, action, args })
    })

  async function kill() {
    const exited = new Promise((resolve) => child.once('exit', resolve))
    child.kill('SIGKILL')
    await exited
    for (const { reject } of pendingCalls.values()) reject(new Error('The device was killed'))
    pendingCalls.clear()
  }

  const deleteHome = () => home && rmSync(home, { recursive: true, force: true })
  const localFunctions: Pick<Device, 'begin' | 'setClock' | 'killAndStart' | 'close'> = {
    async begin(given) {
      const oldHome = home
      settings = given
      home = mkdtempSync(join(tmpdir(), 'orvale-device-'))
      await callDevice('begin', [settings, home])
      if (oldHome) rmSync(oldHome, { recursive: true, force: true })
    },
    async setClock(clockOffsetMs) {
      settings = { ...settings, clockOffsetMs }
      await callDevice('setClock', [clockOffsetMs])
    },
    async killAndStart() {
      await kill()
      child = await start()
      await callDevice('begin', [settings, home])
    },
    close() {
      child.kill('SIGKILL')
      deleteHome()
    },
  }
  return new Proxy(localFunctions as Device, {
    get: (_, name: string) => {
      if (name === 'then') return undefined // with a `then` function, `await` would treat the device as a promise
      return localFunctions[name as keyof typeof localFunctions] ?? ((...args: unknown[]) => callDevice(name, args))
    },
  })
}
