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
  const inset = Math.min(cardWidth / 2 + 24, viewportWidth * 0.18)
  const minPixelsPerDay = Math.max(1, viewportWidth - 2 * inset) / Math.max(7, dayCount)
  const maxPixelsPerDay = Math.min(
    Math.max(144, minPixelsPerDay * 2.5),
    Math.max(minPixelsPerDay, MAX_CANVAS_WIDTH / dayCount),
  )
  const pixelsPerDay = minPixelsPerDay * (maxPixelsPerDay / minPixelsPerDay) ** zoom
  const width = zoom === 0 ? viewportWidth : Math.max(viewportWidth, Math.ceil(dayCount * pixelsPerDay + 2 * inset))
  const margin = (width - dayCount * pixelsPerDay) / 2
  return {
    width,
    viewportWidth,
    pixelsPerDay,
    cardWidth,
    xForDay: (day) => margin + (day - firstDay) * pixelsPerDay,
    dayAtX: (x) => firstDay + (x - margin) / pixelsPerDay,
  }
}
