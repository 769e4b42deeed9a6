import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { inParallel } from './in-parallel.ts'

test('starts no further items after a failure', async () => {
  const begun: number[] = []
  const work = async (thing: number) => {
    begun.push(thing)
    await sleep(1)
    if (thing === 2) throw new Error('out of order')
  }
  await expect(inParallel([1, 2, 3, 4, 5, 6, 7, 8], 2, work)).rejects.toThrow('out of order')
  await sleep(30)
  expect(begun.length).toBeLessThan(5)
})
