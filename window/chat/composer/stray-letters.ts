/**
 * Letters that no field takes. Whoever types at a conversation means to write in it, wherever the focus was left: on a tab, on
 * the button that ended the answer, or nowhere, while the last message is on its way. Then they wait for the next field, which
 * may be that of another screen.
 */

import { type RefObject, useLayoutEffect } from 'react'

let waiting = ''
let lastCaughtAt = 0
/** Later nobody remembers them. */
const PATIENCE_MS = 5000

interface Composer {
  composer: RefObject<HTMLElement | null>
  isEditable: boolean
  focusEnd: () => void
  typeAtEnd: (text: string) => void
}

export function useStrayLetters({ composer, isEditable, focusEnd, typeAtEnd }: Composer) {
  useLayoutEffect(() => {
    const own = composer.current
    if (!own) return
    const listen = (event: KeyboardEvent) => {
      const { key, target } = event
      if (!isLetter(event) || takesLetters(target) || !isNear(own, target)) return
      if (isEditable && key !== ' ') return focusEnd() // in time for this very letter
      if (isEditable || (key === ' ' && !waiting)) return // a blank alone presses buttons
      event.preventDefault()
      waiting += key
      lastCaughtAt = performance.now()
    }
    document.addEventListener('keydown', listen)

    const focused = document.activeElement
    if (isEditable && waiting && isNear(own, focused) && (own.contains(focused) || !takesLetters(focused))) {
      if (performance.now() - lastCaughtAt < PATIENCE_MS) typeAtEnd(waiting)
      waiting = ''
    }
    return () => document.removeEventListener('keydown', listen)
  }, [composer, isEditable, focusEnd, typeAtEnd])
}

function isLetter(event: KeyboardEvent): boolean {
  const isCommand = (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph')
  return [...event.key].length === 1 && !isCommand && !event.isComposing && !event.defaultPrevented
}

const takesLetters = (place: EventTarget | null) => place instanceof Element && place.matches(':read-write')

/** Whether somebody there is at this conversation: beside its message, or on what shows and hides it. */
function isNear(composer: HTMLElement, place: EventTarget | null): boolean {
  if (!(place instanceof Element) || composer.closest('[hidden], [inert], [aria-hidden=true]')) return false
  const view = composer.closest('[role=tabpanel], [role=dialog], #root')
  const shown = document.getElementById(place.getAttribute('aria-controls') ?? '')
  return Boolean(place.contains(composer) || view?.contains(place) || shown?.contains(composer))
}
