const CONTROL = 'button, a, input, textarea, [role], [contenteditable=true]'
const LAYER = '[role=dialog], [role=alertdialog]'

/**
 * Many people click twice on whatever opens something. The second press never reaches what has opened under the pointer
 * meanwhile: it would choose a word of a day there, which the next key replaces, or open one thing more.
 */
export function ignoreStraySecondClicks(): void {
  let pressed: Element | undefined
  let isStray = false
  const watch = (event: MouseEvent) => {
    const { type, target, detail } = event
    if (type === 'mousedown' && target instanceof Element) {
      if (detail <= 1) pressed = target.closest(CONTROL) ?? target
      isStray = detail > 1 && pressed !== undefined && !isStillThere(pressed, target)
    }
    if (!isStray || detail <= 1) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  for (const type of ['mousedown', 'mouseup', 'click', 'dblclick'] as const) window.addEventListener(type, watch, true)
}

const isStillThere = (pressed: Element, target: Element) =>
  pressed.isConnected && pressed.closest(LAYER) === target.closest(LAYER)
