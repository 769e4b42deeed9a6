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

/**
 * Calculates where the days are on the canvas. At zoom 0, all days fit into the viewport. At zoom 1, they are far
 * apart.
 */
export function timelineScale(firstDay: number, lastDay: number, viewportWidth: number, zoom: number): TimelineScale {
  const cardWidth = Math.min(viewportWidth < 640 ? 172 : 208, Math.max(140, viewportWidth - 44))
  const dayCount = Math.max(1, lastDay - firstDay)
  const minMargin = Math.min(cardWidth / 2 + 24, viewportWidth * 0.18)

  // If there are less than seven days, each day gets as much space as in a week.
  const minPixelsPerDay = Math.max(1, viewportWidth - 2 * minMargin) / Math.max(7, dayCount)
  const wantedMaximum = Math.max(144, minPixelsPerDay * 2.5)
  const possibleMaximum = Math.max(minPixelsPerDay, MAX_CANVAS_WIDTH / dayCount)
  const maxPixelsPerDay = Math.min(wantedMaximum, possibleMaximum)
  // The exponent makes each step of the zoom enlarge the timeline by the same factor.
  const pixelsPerDay = minPixelsPerDay * (maxPixelsPerDay / minPixelsPerDay) ** zoom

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
