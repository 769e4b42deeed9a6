import { createPainter, type Painter } from './painter.ts'

const FOCUS_EVENTS = ['focus', 'blur']

/**
 * Draws a moving gradient into the element, until the returned painter is released. The gradient only moves while all
 * of this is true:
 *
 * - It is visible, and the program's window has the focus.
 * - The user hasn't asked the system for reduced motion.
 * - A graphics card draws it.
 */
export function createAnimatedPainter(element: HTMLElement): Painter {
  const painter = createPainter()
  const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')
  let isOnScreen = false
  let frame = 0
  let startTime = 0
  let elapsedMs = 0

  painter.canvas.ariaHidden = 'true'
  painter.canvas.style.position = 'absolute'
  painter.canvas.style.inset = '0'
  element.append(painter.canvas)

  const fitToElement = () => painter.resize(element.clientWidth, element.clientHeight)
  fitToElement()
  const drawNextFrame = () => {
    elapsedMs = performance.now() - startTime
    painter.draw(elapsedMs * 0.001)
    frame = requestAnimationFrame(drawNextFrame)
  }
  const stop = () => {
    cancelAnimationFrame(frame)
    frame = 0
  }
  const startOrStop = () => {
    // Also check the focus, because a window that is covered by others still counts as visible. Otherwise, the lock
    // screen could draw the animation all day without being seen.
    const isSeen = isOnScreen && !document.hidden && document.hasFocus()
    if (!painter.hasGraphicsCard || !isSeen || reducedMotion.matches) stop()
    else if (frame === 0) {
      startTime = performance.now() - elapsedMs // continue from where it stopped
      frame = requestAnimationFrame(drawNextFrame)
    }
  }
  const handleMotionPreferenceChange = () => {
    startOrStop()
    if (reducedMotion.matches) painter.draw(0)
  }

  const resizeObserver = new ResizeObserver(() => {
    fitToElement()
    painter.draw()
  })
  const intersectionObserver = new IntersectionObserver((changes) => {
    isOnScreen = changes.at(-1)?.isIntersecting ?? false
    startOrStop()
  })
  resizeObserver.observe(element)
  intersectionObserver.observe(element)
  document.addEventListener('visibilitychange', startOrStop)
  for (const eventName of FOCUS_EVENTS) window.addEventListener(eventName, startOrStop)
  reducedMotion.addEventListener('change', handleMotionPreferenceChange)

  return {
    ...painter,
    release() {
      stop()
      resizeObserver.disconnect()
      intersectionObserver.disconnect()
      document.removeEventListener('visibilitychange', startOrStop)
      for (const eventName of FOCUS_EVENTS) window.removeEventListener(eventName, startOrStop)
      reducedMotion.removeEventListener('change', handleMotionPreferenceChange)
      painter.canvas.remove()
      painter.release()
    },
  }
}
