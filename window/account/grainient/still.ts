import { createPainter, type Painter } from './painter.ts'
import type { GrainientParameters } from './parameters.ts'

/**
 * All still pictures are drawn by one painter and copied out, since a browser grants a page only a few GPU contexts.
 * The painter lives as long as any picture does.
 */
let shared: Painter | null = null
let pictures = 0

/** Draws the picture, again on each change of size, until the returned function is called. */
export function paintStill(canvas: HTMLCanvasElement, parameters: GrainientParameters): () => void {
  const target = canvas.getContext('2d')
  if (!target) return () => {}
  pictures += 1
  let drawn = ''

  const draw = () => {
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

  const sizes = new ResizeObserver(draw)
  sizes.observe(canvas)
  draw()

  return () => {
    sizes.disconnect()
    pictures -= 1
    if (pictures > 0) return
    shared?.release()
    shared = null
  }
}
