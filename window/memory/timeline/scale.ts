export interface TimelineScale {
  /** Of the whole canvas, of which the viewport shows a part. */
  width: number
  viewportWidth: number
  pixelsPerDay: number
  cardWidth: number
  xForDay: (day: number) => number
  dayAtX: (x: number) => number
}

const LONGEST_CANVAS = 8_000_000

/** At zoom 0 the whole time fits the viewport; at 1 the days stand far apart. */
export function timelineScale(firstDay: number, lastDay: number, viewportWidth: number, zoom: number): TimelineScale {
  const cardWidth = Math.min(viewportWidth < 640 ? 172 : 208, Math.max(140, viewportWidth - 44))
  const span = Math.max(1, lastDay - firstDay)
  const inset = Math.min(cardWidth / 2 + 24, viewportWidth * 0.18)
  const least = Math.max(1, viewportWidth - 2 * inset) / Math.max(7, span)
  const most = Math.min(Math.max(144, least * 2.5), Math.max(least, LONGEST_CANVAS / span))
  const pixelsPerDay = least * (most / least) ** zoom
  const width = zoom === 0 ? viewportWidth : Math.max(viewportWidth, Math.ceil(span * pixelsPerDay + 2 * inset))
  const margin = (width - span * pixelsPerDay) / 2
  return {
    width,
    viewportWidth,
    pixelsPerDay,
    cardWidth,
    xForDay: (day) => margin + (day - firstDay) * pixelsPerDay,
    dayAtX: (x) => firstDay + (x - margin) / pixelsPerDay,
  }
}
