import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Backend, startBackend } from '../backend/server.ts'
import { type Device, startDevice } from './device.ts'
import { live } from './life.ts'

let backend: Backend
let devices: Device[]

beforeAll(async () => {
  backend = await startBackend({ port: 0, print: () => {} })
  devices = await Promise.all([startDevice(), startDevice(), startDevice()])
})
afterAll(async () => {
  for (const device of devices) device.close()
  await backend.close()
})

// `run.ts` lives through thousands.
test.each([1, 2, 3])(
  'whatever happens to two or three devices, they end alike and no sentence is lost: life %i',
  async (seed) => {
    expect((await live(backend, devices, seed)).written).toBeGreaterThan(0)
  },
)
