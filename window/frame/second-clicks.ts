const CONTROLS = 'button, a, input, textarea, [role], [contenteditable=true]'
const DIALOGS = '[role=dialog], [role=alertdialog]'

/**
 * Ignores the second click of a double click if the first one has already opened something else under the pointer. Many
 * people double-click everything. Their second click could select a word in an entry that has just opened, and the next
 * key would replace that word.
 */
export function ignoreStraySecondClicks(): void {
  let clickedElement: Element | undefined
  let isAccidental = false
  const ignoreIfAccidental = (event: MouseEvent) => {
    const { type, target, detail } = event
    if (type === 'mousedown' && target instanceof Element) {
      if (detail <= 1) clickedElement = target.closest(CONTROLS) ?? target
      isAccidental = detail > 1 && clickedElement !== undefined && !isStillInFront(clickedElement, target)
    }
    if (!isAccidental || detail <= 1) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  for (const type of ['mousedown', 'mouseup', 'click', 'dblclick'] as const)
    window.addEventListener(type, ignoreIfAccidental, true)
}

const isStillInFront = (clickedElement: Element, target: Element) =>
  clickedElement.isConnected && clickedElement.closest(DIALOGS) === target.closest(DIALOGS)
