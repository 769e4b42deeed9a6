export interface TimelineScale {
  /** The width of the whole canvas. The viewport shows a part of it. */
  width: number
  viewportWidth: number
  pixelsPerDay: number
  cardWidth: number
  xForDay: (day: number) => number
  dayAtX: (x: number) => number
}

const MAX_CANVAS_WIDTH = 8_000_000
/** At zoom 0, the viewport has space for at least this many days, even if all moments are within fewer days. */
const MIN_DAYS_PER_VIEWPORT = 7
const MIN_DAY_WIDTH_AT_FULL_ZOOM = 144
/** At zoom 1, a day is at least this many times as wide as at zoom 0. */
const MIN_MAGNIFICATION = 2.5

/**
 * Calculates where the days are on the canvas. At zoom 0, all days fit into the viewport. At zoom 1, they are far
 * apart.
 */
export function timelineScale(firstDay: number, lastDay: number, viewportWidth: number, zoom: number): TimelineScale {
  const cardWidth = getCardWidth(viewportWidth)
  const dayCount = Math.max(1, lastDay - firstDay)
  const minMargin = Math.min(cardWidth / 2 + 24, viewportWidth * 0.18)
  const widthWithoutMargins = Math.max(1, viewportWidth - 2 * minMargin)

  const { min, max } = getPixelsPerDayLimits(dayCount, widthWithoutMargins)
  // The exponent makes each step of the zoom enlarge the timeline by the same factor.
  const pixelsPerDay = min * (max / min) ** zoom

  const daysWidth = dayCount * pixelsPerDay
  const width = zoom === 0 ? viewportWidth : Math.max(viewportWidth, Math.ceil(daysWidth + 2 * minMargin))
  const margin = (width - daysWidth) / 2
  return {
    width,
    viewportWidth,
    pixelsPerDay,
    cardWidth,
    xForDay: (day) => margin + (day - firstDay) * pixelsPerDay,
    dayAtX: (x) => firstDay + (x - margin) / pixelsPerDay,
  }
}

function getCardWidth(viewportWidth: number): number {
  const preferredWidth = viewportWidth < 640 ? 172 : 208
  const availableWidth = Math.max(140, viewportWidth - 44)
  return Math.min(preferredWidth, availableWidth)
}

/** Returns how wide a day is at zoom 0 and at zoom 1. */
function getPixelsPerDayLimits(dayCount: number, availableWidth: number): { min: number; max: number } {
  const min = availableWidth / Math.max(MIN_DAYS_PER_VIEWPORT, dayCount)
  const wantedMax = Math.max(MIN_DAY_WIDTH_AT_FULL_ZOOM, min * MIN_MAGNIFICATION)
  const possibleMax = Math.max(min, MAX_CANVAS_WIDTH / dayCount)
  return { min, max: Math.min(wantedMax, possibleMax) }
}
