/**
 * Hears an event after all listeners of the page, since editors and menus ignore what is already prevented. Where the
 * page stops the event on its way, that is the moment.
 */
export function runLast<Type extends 'keydown' | 'contextmenu'>(
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
): void {
  addEventListener(
    type,
    (event) => {
      let done = false
      const last = () => {
        // It never comes for a stopped event, and would keep the elements of a closed dialog.
        removeEventListener(type, last)
        if (!done) listener(event)
        done = true
      }
      addEventListener(type, last)
      for (const stop of ['stopPropagation', 'stopImmediatePropagation'] as const) {
        event[stop] = () => {
          Event.prototype[stop].call(event)
          last()
        }
      }
    },
    true,
  )
}
