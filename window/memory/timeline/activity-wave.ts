/** Calculates the shape of the band along the axis. The band is high where the thread has many moments. */

import type { DatedItem } from './items.ts'
import type { TimelineScale } from './scale.ts'

const BUCKET_WIDTH = 8
const KERNEL = [0.08, 0.28, 0.62, 1, 0.62, 0.28, 0.08]
/** The band reaches its full height only from this activity on. A thread with few moments therefore has a low band. */
const MIN_FULL_ACTIVITY = 8
const MAX_AMPLITUDE = 46

interface Activity {
  /** The canvas is divided into buckets of 8 pixels. Buckets without activity are missing. */
  activityByBucket: Map<number, number>
  highestActivity: number
}

/**
 * Adds up the activity in each bucket. Each moment also counts for the buckets beside it, which makes the band smooth.
 */
export function measureActivity(dated: DatedItem[], scale: TimelineScale): Activity {
  const activityByBucket = new Map<number, number>()
  let highestActivity = MIN_FULL_ACTIVITY
  const addActivity = (bucket: number, weight: number) => {
    const sum = (activityByBucket.get(bucket) ?? 0) + weight
    activityByBucket.set(bucket, sum)
    highestActivity = Math.max(highestActivity, sum)
  }
  for (const { day } of dated) {
    const position = scale.xForDay(day) / BUCKET_WIDTH
    const middleBucket = Math.floor(position)
    const fraction = position - middleBucket
    for (const [index, weight] of KERNEL.entries()) {
      addActivity(middleBucket + index - 3, weight * (1 - fraction))
      if (fraction > 0) addActivity(middleBucket + index - 2, weight * fraction)
    }
  }
  return { activityByBucket, highestActivity }
}

/**
 * Returns the outline of the band between two positions on the canvas. It is a clip path for an element that covers
 * just this part of the canvas.
 */
export function activityWave({ activityByBucket, highestActivity }: Activity, from: number, to: number): string {
  const points: [x: number, amplitude: number][] = [[0, 0]]
  let previousBucket = Math.floor(from / BUCKET_WIDTH)
  for (let bucket = previousBucket + 1; bucket * BUCKET_WIDTH < to; bucket++) {
    const activity = activityByBucket.get(bucket)
    if (activity === undefined) continue
    if (bucket > previousBucket + 1)
      points.push(
        [previousBucket * BUCKET_WIDTH + BUCKET_WIDTH - from, 0],
        [bucket * BUCKET_WIDTH - BUCKET_WIDTH - from, 0],
      )
    points.push([bucket * BUCKET_WIDTH - from, MAX_AMPLITUDE * (activity / highestActivity) ** 0.75])
    previousBucket = bucket
  }
  points.push([(previousBucket + 1) * BUCKET_WIDTH - from, 0], [to - from, 0])

  const upper = points.map(([x, amplitude]) => `${x}px ${(50 - amplitude).toFixed(2)}%`)
  const lower = points.toReversed().map(([x, amplitude]) => `${x}px ${(50 + amplitude).toFixed(2)}%`)
  return `polygon(${[...upper, ...lower].join(', ')})`
}
