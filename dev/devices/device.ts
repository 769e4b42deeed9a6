import { type ChildProcess, fork } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { bundleProgram } from '../bundle-program.ts'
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

type Message = { id: number; result: never; error?: string }

/** Starts the process of a device. It has no journal until `begin` is called. */
export async function startDevice(): Promise<Device> {
  const program = await bundled
  const pendingCalls = new Map<number, { resolve: (result: never) => void; reject: (error: Error) => void }>()
  let lastId = 0
  let child = await startProcess(program, settleCall)
  let home = ''
  let settings: DeviceSettings

  const callDevice = (action: string, args: unknown[]) =>
    new Promise<never>((resolve, reject) => {
      const id = ++lastId
      pendingCalls.set(id, { resolve, reject })
      child.send({ id, action, args })
    })

  function settleCall({ id, result, error }: Message) {
    const call = pendingCalls.get(id)
    pendingCalls.delete(id)
    if (error === undefined) call?.resolve(result)
    else call?.reject(new Error(error))
  }

  async function kill() {
    const exited = new Promise((resolve) => child.once('exit', resolve))
    child.kill('SIGKILL')
    await exited
    for (const { reject } of pendingCalls.values()) reject(new Error('The device was killed'))
    pendingCalls.clear()
  }

  const deleteHome = (path: string) => path && rmSync(path, { recursive: true, force: true })
  const localFunctions: Pick<Device, 'begin' | 'setClock' | 'killAndStart' | 'close'> = {
    async begin(newSettings) {
      const oldHome = home
      settings = newSettings
      home = mkdtempSync(join(tmpdir(), 'orvale-device-'))
      await callDevice('begin', [settings, home])
      deleteHome(oldHome)
    },
    async setClock(clockOffsetMs) {
      settings = { ...settings, clockOffsetMs }
      await callDevice('setClock', [clockOffsetMs])
    },
    async killAndStart() {
      await kill()
      child = await startProcess(program, settleCall)
      await callDevice('begin', [settings, home])
    },
    close() {
      child.kill('SIGKILL')
      deleteHome(home)
    },
  }
  // All other functions run in the device's process.
  return new Proxy(localFunctions as Device, {
    get: (_, name: string) => {
      if (name === 'then') return undefined // with a `then` function, `await` would treat the device as a promise
      return localFunctions[name as keyof typeof localFunctions] ?? ((...args: unknown[]) => callDevice(name, args))
    },
  })
}

/** Starts the program, and waits for its first message, which says that it is ready. */
async function startProcess(program: string, onMessage: (message: Message) => void): Promise<ChildProcess> {
  const child = fork(program, { execArgv: ['--enable-source-maps'], serialization: 'advanced' })
  await new Promise<void>((resolve, reject) => {
    child.once('message', () => resolve())
    child.once('exit', (code) => reject(new Error(`The device ended with ${code}`)))
  })
  child.on('message', onMessage)
  return child
}
