/**
 * Calls a listener after all listeners of the page, or as soon as one of them stops the event. Use it for listeners
 * that call `preventDefault`: editors and menus ignore events that are already prevented.
 */
export function addLastListener<Type extends 'keydown' | 'contextmenu'>(
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
): void {
  const callAfterPageListeners = (event: WindowEventMap[Type]) => {
    let wasCalled = false
    const callListener = () => {
      // Remove the listener here instead of with the option `once`. If another listener stops the event, the event
      // never reaches the window, and `once` has no effect. The listener would then keep the elements of a closed
      // dialog in memory.
      removeEventListener(type, callListener)
      if (!wasCalled) listener(event)
      wasCalled = true
    }
    addEventListener(type, callListener)
    callWhenStopped(event, callListener)
  }
  addEventListener(type, callAfterPageListeners, { capture: true }) // runs before the listeners of the page
}

/** Calls the callback when a listener stops the event. The browser has no notification for this. */
function callWhenStopped(event: Event, callback: () => void): void {
  for (const method of ['stopPropagation', 'stopImmediatePropagation'] as const) {
    event[method] = () => {
      Event.prototype[method].call(event)
      callback()
    }
  }
}
