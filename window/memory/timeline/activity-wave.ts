/** A band along the axis that swells where the thread was active. */

import type { DatedItem } from './items.ts'
import type { TimelineScale } from './scale.ts'

const BUCKET = 8
const KERNEL = [0.08, 0.28, 0.62, 1, 0.62, 0.28, 0.08]
/** Few moments make a low band, however few there are in all. */
const FULL_SUM = 8
const HIGHEST = 46

interface Activity {
  /** By bucket of the canvas; those without any are missing. */
  sums: Map<number, number>
  highest: number
}

/** Each moment is smoothed over its neighbourhood. */
export function measureActivity(dated: DatedItem[], scale: TimelineScale): Activity {
  const sums = new Map<number, number>()
  let highest = FULL_SUM
  const add = (bucket: number, weight: number) => {
    const sum = (sums.get(bucket) ?? 0) + weight
    sums.set(bucket, sum)
    highest = Math.max(highest, sum)
  }
  for (const { day } of dated) {
    const place = scale.xForDay(day) / BUCKET
    const middle = Math.floor(place)
    const part = place - middle
    for (const [index, weight] of KERNEL.entries()) {
      add(middle + index - 3, weight * (1 - part))
      if (part > 0) add(middle + index - 2, weight * part)
    }
  }
  return { sums, highest }
}

/** The outline of the part between two places on the canvas, as a clip path for an element that covers just that part. */
export function activityWave({ sums, highest }: Activity, from: number, to: number): string {
  const points: [x: number, amplitude: number][] = [[0, 0]]
  let previous = Math.floor(from / BUCKET)
  for (let bucket = previous + 1; bucket * BUCKET < to; bucket++) {
    const sum = sums.get(bucket)
    if (sum === undefined) continue
    if (bucket > previous + 1) points.push([previous * BUCKET + BUCKET - from, 0], [bucket * BUCKET - BUCKET - from, 0])
    points.push([bucket * BUCKET - from, HIGHEST * (sum / highest) ** 0.75])
    previous = bucket
  }
  points.push([(previous + 1) * BUCKET - from, 0], [to - from, 0])

  const upper = points.map(([x, amplitude]) => `${x}px ${(50 - amplitude).toFixed(2)}%`)
  const lower = points.toReversed().map(([x, amplitude]) => `${x}px ${(50 + amplitude).toFixed(2)}%`)
  return `polygon(${[...upper, ...lower].join(', ')})`
}
