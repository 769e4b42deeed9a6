/**
 * Lives through many lives, for as long as somebody likes to watch:
 *
 *     npx tsx dev/devices/run.ts 1000        the first thousand
 *     npx tsx dev/devices/run.ts 1 4711      one again, and tells what happens in it
 *
 * A life never goes quite the same way twice, since its cycles run beside it. So the story of one that failed is kept.
 */

import { writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startBackend } from '../backend/server.ts'
import { startDevice } from './device.ts'
import { live } from './life.ts'

const [count, first] = process.argv.slice(2).map(Number)
const isTold = count === 1
const backend = await startBackend({ port: 0, print: () => {} })
const devices = await Promise.all([startDevice(), startDevice(), startDevice()])
const sums = { lives: 0, failed: 0, written: 0, returned: 0, doubled: 0 }
for (let seed = first ?? 1; seed < (first ?? 1) + (count ?? 100); seed++) {
  const story: string[] = []
  try {
    const { written, returned, doubled } = await live(backend, devices, seed, (event) => {
      story.push(event)
      if (isTold) console.log(event)
    })
    sums.written += written
    sums.returned += returned
    sums.doubled += doubled
  } catch (error) {
    sums.failed++
    const path = join(tmpdir(), `life-${seed}.txt`)
    writeFileSync(path, story.join('\n'))
    console.log(error instanceof Error ? error.message : error, `\n  Its story: ${path}`)
  }
  sums.lives++
  if (sums.lives % 20 === 0) console.log(JSON.stringify(sums))
}
console.log(JSON.stringify(sums))
for (const device of devices) device.close()
await backend.close()
