import { createPainter, type Painter } from './painter.ts'

const FOCUS_CHANGES = ['focus', 'blur']

/**
 * Keeps a moving gradient in the element until the returned painter is released. It moves only while someone can see
 * it and doesn't mind: on screen, in a visible window, without reduced motion, and drawn by a graphics card.
 */
export function animate(element: HTMLElement): Painter {
  const painter = createPainter()
  const stillness = matchMedia('(prefers-reduced-motion: reduce)')
  let onScreen = false
  let frame = 0
  let start = 0
  let movedMs = 0

  painter.canvas.ariaHidden = 'true'
  painter.canvas.style.position = 'absolute'
  painter.canvas.style.inset = '0'
  element.append(painter.canvas)

  const fit = () => painter.resize(element.clientWidth, element.clientHeight)
  fit()
  const tick = () => {
    movedMs = performance.now() - start
    painter.draw(movedMs * 0.001)
    frame = requestAnimationFrame(tick)
  }
  const stop = () => {
    cancelAnimationFrame(frame)
    frame = 0
  }
  const startOrStop = () => {
    // Behind other windows this one still counts as visible, and a locked journal may stay there all day.
    const isSeen = onScreen && !document.hidden && document.hasFocus()
    if (!painter.hasGraphicsCard || !isSeen || stillness.matches) stop()
    else if (frame === 0) {
      start = performance.now() - movedMs // it goes on where it rested
      frame = requestAnimationFrame(tick)
    }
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
  for (const change of FOCUS_CHANGES) window.addEventListener(change, startOrStop)
  stillness.addEventListener('change', followMotionPreference)

  return {
    ...painter,
    release() {
      stop()
      size.disconnect()
      sight.disconnect()
      document.removeEventListener('visibilitychange', startOrStop)
      for (const change of FOCUS_CHANGES) window.removeEventListener(change, startOrStop)
      stillness.removeEventListener('change', followMotionPreference)
      painter.canvas.remove()
      painter.release()
    },
  }
}
