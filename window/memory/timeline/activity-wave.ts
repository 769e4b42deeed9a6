/** Calculates the shape of the band along the timeline's axis. The band is high where the thread has many moments. */

import type { DatedItem } from './items.ts'
import type { TimelineScale } from './scale.ts'

/** The canvas is divided into buckets with this width, in pixels. */
const BUCKET_WIDTH = 8
/** How much a moment counts for its own bucket (the value in the middle), and for three buckets on each side. */
const BUCKET_WEIGHTS = [0.08, 0.28, 0.62, 1, 0.62, 0.28, 0.08]
const MIDDLE_WEIGHT_INDEX = 3
/**
 * The band only reaches its full height where the activity is at least this high. A thread with few moments therefore
 * has a low band.
 */
const MIN_FULL_ACTIVITY = 8
/**
 * The band around the timeline's axis is higher where there are more moments. It reaches at most this far above and
 * below the axis, in percent of the element's height.
 */
const MAX_AMPLITUDE = 46

interface Activity {
  /**
   * The weighted number of moments in and near each bucket. A bucket is a narrow strip of the canvas. Buckets without
   * moments nearby are missing.
   */
  activityByBucket: Map<number, number>
  highestActivity: number
}

/**
 * Counts the moments in each bucket, a narrow strip of the canvas. Each moment also counts a little for the
 * neighbouring buckets, so that the band that shows these numbers has a smooth outline.
 */
export function sumActivityByBucket(dated: DatedItem[], scale: TimelineScale): Activity {
  const activityByBucket = new Map<number, number>()
  const addActivity = (bucket: number, weight: number) => {
    activityByBucket.set(bucket, (activityByBucket.get(bucket) ?? 0) + weight)
  }
  for (const { day } of dated) {
    const position = scale.xForDay(day) / BUCKET_WIDTH
    const middleBucket = Math.floor(position)
    const nextBucketShare = position - middleBucket
    for (const [index, weight] of BUCKET_WEIGHTS.entries()) {
      const bucket = middleBucket + index - MIDDLE_WEIGHT_INDEX
      addActivity(bucket, weight * (1 - nextBucketShare))
      if (nextBucketShare > 0) addActivity(bucket + 1, weight * nextBucketShare)
    }
  }

  let highestActivity = MIN_FULL_ACTIVITY
  for (const activity of activityByBucket.values()) highestActivity = Math.max(highestActivity, activity)
  return { activityByBucket, highestActivity }
}

/** A point on the upper edge of the band. The lower edge mirrors the upper edge. */
type BandPoint = [x: number, amplitude: number]

/**
 * Returns a CSS clip path with the shape of the activity band between `left` and `right`. The clipped element must
 * cover exactly this part of the canvas.
 */
export function activityWave({ activityByBucket, highestActivity }: Activity, left: number, right: number): string {
  const points: BandPoint[] = [[0, 0]]
  const addPoint = (bucket: number, amplitude: number) => points.push([bucket * BUCKET_WIDTH - left, amplitude])
  const startBandBefore = (bucket: number) => addPoint(bucket - 1, 0)
  const endBandAfter = (bucket: number) => addPoint(bucket + 1, 0)

  let previousBucket = Math.floor(left / BUCKET_WIDTH)
  for (let bucket = previousBucket + 1; bucket * BUCKET_WIDTH < right; bucket++) {
    const activity = activityByBucket.get(bucket)
    if (activity === undefined) continue
    const hasGapBefore = bucket > previousBucket + 1
    if (hasGapBefore) {
      endBandAfter(previousBucket)
      startBandBefore(bucket)
    }
    addPoint(bucket, MAX_AMPLITUDE * (activity / highestActivity) ** 0.75)
    previousBucket = bucket
  }
  endBandAfter(previousBucket)
  points.push([right - left, 0])
  return createBandPolygon(points)
}

function createBandPolygon(points: BandPoint[]): string {
  const upperEdge = points.map(([x, amplitude]) => `${x}px ${(50 - amplitude).toFixed(2)}%`)
  const lowerEdge = points.toReversed().map(([x, amplitude]) => `${x}px ${(50 + amplitude).toFixed(2)}%`)
  return `polygon(${[...upperEdge, ...lowerEdge].join(', ')})`
}
