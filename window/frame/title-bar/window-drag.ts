import type { CSSProperties } from 'react'

/**
 * The user can move the window by dragging an element with this style. Such an element gets no clicks, so the buttons
 * inside it need `noDragStyle`.
 */
export const dragRegionStyle = { WebkitAppRegion: 'drag' } as CSSProperties
export const noDragStyle = { WebkitAppRegion: 'no-drag' } as CSSProperties
