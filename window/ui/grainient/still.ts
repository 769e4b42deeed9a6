import { createPainter, type Painter } from './painter.ts'
import type { GrainientParameters } from './parameters.ts'

/**
 * All still pictures are drawn by one painter and copied out, since a browser grants a page only a few GPU contexts.
 * The painter lives as long as any picture does.
 */
let shared: Painter | null = null
let pictures = 0

/** One picture a frame: without a graphics card two dozen at once would hold the page for a quarter of a second. */
const waiting = new Set<() => void>()
let isPainting = false

function paintSoon(paint: () => void): void {
  waiting.add(paint)
  if (isPainting) return
  isPainting = true
  requestAnimationFrame(paintNext)
}

function paintNext(): void {
  const [paint] = waiting
  isPainting = paint !== undefined
  if (!paint) return
  requestAnimationFrame(paintNext)
  waiting.delete(paint)
  paint()
}

/** Draws the picture in one of the next frames, again on each change of size, until the returned function is called. */
export function paintStill(canvas: HTMLCanvasElement, parameters: GrainientParameters): () => void {
  const target = canvas.getContext('2d')
  if (!target) return () => {}
  pictures += 1
  let drawn = ''

  const paint = () => {
    const { clientWidth, clientHeight } = canvas
    const size = `${clientWidth}×${clientHeight}`
    if (size === drawn) return
    drawn = size
    try {
      shared ??= createPainter()
      shared.resize(clientWidth, clientHeight)
      shared.apply(parameters)
      shared.draw(0)
      canvas.width = shared.canvas.width
      canvas.height = shared.canvas.height
      target.drawImage(shared.canvas, 0, 0)
    } catch (error) {
      console.error('Unable to render the Grainient still:', error)
      sizes.disconnect()
    }
  }

  const sizes = new ResizeObserver(() => paintSoon(paint))
  sizes.observe(canvas) // also tells the first size

  return () => {
    sizes.disconnect()
    waiting.delete(paint)
    pictures -= 1
    if (pictures > 0) return
    shared?.release()
    shared = null
  }
}
