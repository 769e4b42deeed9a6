import { createPainter, type Painter } from './painter.ts'

/**
 * Keeps a moving gradient in the element until the returned painter is released. It moves only while someone can see
 * it and doesn't mind: on screen, in a visible window, without reduced motion, and drawn by a graphics card.
 */
export function animate(element: HTMLElement): Painter {
  const painter = createPainter()
  const start = performance.now()
  const stillness = matchMedia('(prefers-reduced-motion: reduce)')
  let onScreen = false
  let frame = 0

  painter.canvas.ariaHidden = 'true'
  painter.canvas.style.position = 'absolute'
  painter.canvas.style.inset = '0'
  element.append(painter.canvas)

  const fit = () => painter.resize(element.clientWidth, element.clientHeight)
  fit()
  const tick = () => {
    painter.draw((performance.now() - start) * 0.001)
    frame = requestAnimationFrame(tick)
  }
  const stop = () => {
    cancelAnimationFrame(frame)
    frame = 0
  }
  const startOrStop = () => {
    if (!painter.hasGraphicsCard || !onScreen || document.hidden || stillness.matches) stop()
    else if (frame === 0) frame = requestAnimationFrame(tick)
  }
  const followMotionPreference = () => {
    startOrStop()
    if (stillness.matches) painter.draw(0)
  }

  const size = new ResizeObserver(() => {
    fit()
    painter.draw()
  })
  const sight = new IntersectionObserver((changes) => {
    onScreen = changes.at(-1)?.isIntersecting ?? false
    startOrStop()
  })
  size.observe(element)
  sight.observe(element)
  document.addEventListener('visibilitychange', startOrStop)
  stillness.addEventListener('change', followMotionPreference)

  return {
    ...painter,
    release() {
      stop()
      size.disconnect()
      sight.disconnect()
      document.removeEventListener('visibilitychange', startOrStop)
      stillness.removeEventListener('change', followMotionPreference)
      painter.canvas.remove()
      painter.release()
    },
  }
}
