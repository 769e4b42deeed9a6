/**
 * Runs many simulations of a journal on several devices (see `simulation.ts`):
 *
 *     npx tsx dev/devices/run.ts 1000        runs the simulations with the seeds 1 to 1000
 *     npx tsx dev/devices/run.ts 1 4711      runs only the one with the seed 4711, and prints its events
 *
 * A simulation is never repeated exactly, because sync cycles run at the same time as the other actions. So the events
 * of a failed simulation are written to a file.
 */

import { writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startBackend } from '../backend/server.ts'
import { startDevice } from './device.ts'
import { simulateDevices } from './simulation.ts'

const [count, firstSeed] = process.argv.slice(2).map(Number)
const printsEvents = count === 1
const backend = await startBackend({ port: 0, print: () => {} })
const devices = await Promise.all([startDevice(), startDevice(), startDevice()])
const totals = { simulations: 0, failed: 0, written: 0, restored: 0, duplicated: 0 }
for (let seed = firstSeed ?? 1; seed < (firstSeed ?? 1) + (count ?? 100); seed++) {
  const events: string[] = []
  try {
    const { written, restored, duplicated } = await simulateDevices(backend, devices, seed, (event) => {
      events.push(event)
      if (printsEvents) console.log(event)
    })
    totals.written += written
    totals.restored += restored
    totals.duplicated += duplicated
  } catch (error) {
    totals.failed++
    const path = join(tmpdir(), `life-${seed}.txt`)
    writeFileSync(path, events.join('\n'))
    console.log(error instanceof Error ? error.message : error, `\n  Its events: ${path}`)
  }
  totals.simulations++
  if (totals.simulations % 20 === 0) console.log(JSON.stringify(totals))
}
console.log(JSON.stringify(totals))
for (const device of devices) device.close()
await backend.close()
