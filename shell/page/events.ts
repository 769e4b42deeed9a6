/**
 * Calls a listener after all listeners of the page, or as soon as one of them stops the event. Use it for listeners
 * that call `preventDefault`: editors and menus ignore events that are already prevented.
 */
export function addLastListener<Type extends 'keydown' | 'contextmenu'>(
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
): void {
  addEventListener(
    type,
    (event) => {
      let done = false
      const callListener = () => {
        // The option `once` would not be enough. A stopped event never gets here, so the listener would stay, and keep
        // the elements of a closed dialog in memory.
        removeEventListener(type, callListener)
        if (!done) listener(event)
        done = true
      }
      addEventListener(type, callListener)
      for (const stop of ['stopPropagation', 'stopImmediatePropagation'] as const) {
        event[stop] = () => {
          Event.prototype[stop].call(event)
          callListener()
        }
      }
    },
    true,
  )
}
