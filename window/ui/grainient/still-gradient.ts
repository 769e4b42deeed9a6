import { createPainter, type Painter } from './painter.ts'
import type { GrainientParameters } from './parameters.ts'

/**
 * The painter that draws all gradients without animation. Each finished picture is copied to the gradient's own canvas,
 * because a browser allows a page only a few WebGL contexts. The painter is released when the last of these gradients
 * is removed.
 */
let sharedPainter: Painter | null = null
let stillCount = 0

/**
 * The gradients that wait to be drawn. Each frame draws only one of them. Without a graphics card, drawing 24 of them
 * at once would block the page for a quarter of a second.
 */
const paintQueue = new Set<() => void>()
let isPaintScheduled = false

function queuePaint(paint: () => void): void {
  paintQueue.add(paint)
  if (isPaintScheduled) return
  isPaintScheduled = true
  requestAnimationFrame(paintNext)
}

function paintNext(): void {
  const [paint] = paintQueue
  if (!paint) {
    isPaintScheduled = false
    return
  }
  paintQueue.delete(paint)
  requestAnimationFrame(paintNext)
  paint()
}

/**
 * Draws the gradient in one of the next frames, and again whenever the canvas changes its size. Returns a function that
 * ends this.
 */
export function drawStillGradient(canvas: HTMLCanvasElement, parameters: GrainientParameters): () => void {
  const context = canvas.getContext('2d')
  if (!context) return () => {}
  stillCount += 1
  let drawnSize = ''

  const paint = () => {
    const { clientWidth, clientHeight } = canvas
    const size = `${clientWidth}×${clientHeight}`
    if (size === drawnSize) return
    drawnSize = size
    try {
      sharedPainter ??= createPainter()
      sharedPainter.resize(clientWidth, clientHeight)
      sharedPainter.setParameters(parameters)
      sharedPainter.draw(0)
      canvas.width = sharedPainter.canvas.width
      canvas.height = sharedPainter.canvas.height
      context.drawImage(sharedPainter.canvas, 0, 0)
    } catch (error) {
      console.error('Unable to render the Grainient still:', error)
      resizeObserver.disconnect()
    }
  }

  const resizeObserver = new ResizeObserver(() => queuePaint(paint))
  resizeObserver.observe(canvas) // also reports the initial size, which draws the gradient for the first time

  return () => {
    resizeObserver.disconnect()
    paintQueue.delete(paint)
    stillCount -= 1
    if (stillCount > 0) return
    sharedPainter?.release()
    sharedPainter = null
  }
}
