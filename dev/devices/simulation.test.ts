/*
 * Runs three seeded simulations one after another against one shared backend and set of devices.
 * An odd seed uses three devices, an even one the first two. `simulateDevices` throws by itself
 * when journals differ or a sentence is lost, so the assertion only rules out a run that saved
 * nothing.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Backend, startBackend } from '../backend/server.ts'
import { type Device, startDevice } from './device.ts'
import { simulateDevices } from './simulation.ts'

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

// `run.ts` runs thousands of these simulations.
test.each([1, 2, 3])(
  'loses no sentence and ends with the same journal on all devices, after random events with seed %i',
  async (seed) => {
    expect((await simulateDevices(backend, devices, seed)).written).toBeGreaterThan(0)
  },
)
