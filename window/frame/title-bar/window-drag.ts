import type { CSSProperties } from 'react'

/** The title bar moves the window; whatever in it takes clicks must be exempt. */
export const dragRegionStyle = { WebkitAppRegion: 'drag' } as CSSProperties
export const noDragStyle = { WebkitAppRegion: 'no-drag' } as CSSProperties
