import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { forEachInParallel } from './for-each-in-parallel.ts'

test('starts no further items after a failure', async () => {
  const startedItems: number[] = []
  const work = async (item: number) => {
    startedItems.push(item)
    await sleep(1)
    if (item === 2) throw new Error('out of order')
  }
  await expect(forEachInParallel([1, 2, 3, 4, 5, 6, 7, 8], 2, work)).rejects.toThrow('out of order')
  await sleep(30)
  expect(startedItems.length).toBeLessThan(5)
})
