const CONTROLS = 'button, a, input, textarea, [role], [contenteditable=true]'
const DIALOGS = '[role=dialog], [role=alertdialog]'

/**
 * Ignores the second click of a double click if the first one has already opened something else under the pointer. Many
 * people double-click everything. Their second click could select a word in an entry that has just opened, and the next
 * key would replace that word.
 */
export function ignoreAccidentalDoubleClicks(): void {
  let firstClicked: Element | undefined
  let isAccidental = false

  const detectAccident = ({ target, detail: clickCount }: MouseEvent) => {
    if (!(target instanceof Element)) return
    const isFirstClick = clickCount <= 1
    if (isFirstClick) firstClicked = target.closest(CONTROLS) ?? target
    isAccidental = !isFirstClick && firstClicked !== undefined && hasViewChanged(firstClicked, target)
  }
  const ignoreIfAccidental = (event: MouseEvent) => {
    const isFirstClick = event.detail <= 1 // also true if a key has caused the click
    if (isFirstClick || !isAccidental) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }

  window.addEventListener('mousedown', detectAccident, true)
  for (const type of ['mousedown', 'mouseup', 'click', 'dblclick'] as const)
    window.addEventListener(type, ignoreIfAccidental, true)
}

/** Returns whether the element of the first click is gone, or a dialog has opened or closed since then. */
function hasViewChanged(firstClicked: Element, secondClicked: Element): boolean {
  return !firstClicked.isConnected || firstClicked.closest(DIALOGS) !== secondClicked.closest(DIALOGS)
}
