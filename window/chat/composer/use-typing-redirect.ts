/**
 * Redirects typed characters to the composer when no text field has the focus, for example after a click on a tab or on
 * the button that stops the reply. While the message can't be edited, such as while it is being sent, the characters
 * are buffered. The next editable composer inserts them, even if it is on another screen.
 */

import { type RefObject, useLayoutEffect } from 'react'

let bufferedText = ''
let lastBufferedAt = 0
/** Buffered text that is older than this is discarded, because the user no longer expects it. */
const MAX_BUFFER_AGE_MS = 5000

interface TypingRedirectOptions {
  composer: RefObject<HTMLElement | null>
  isEditable: boolean
  focusEnd: () => void
  appendText: (text: string) => void
}

export function useTypingRedirect({ composer, isEditable, focusEnd, appendText }: TypingRedirectOptions) {
  useLayoutEffect(() => {
    const composerElement = composer.current
    if (!composerElement) return
    const handleKeyDown = (event: KeyboardEvent) => {
      const { key, target } = event
      if (!isTypedCharacter(event) || isTextField(target) || !isBesideComposer(composerElement, target)) return
      if (isEditable && key !== ' ') return focusEnd() // the browser then types the character into the composer
      if (isEditable || (key === ' ' && !bufferedText)) return // the space bar presses the focused button
      event.preventDefault()
      bufferedText += key
      lastBufferedAt = performance.now()
    }
    document.addEventListener('keydown', handleKeyDown)

    const focusedElement = document.activeElement
    if (
      isEditable &&
      bufferedText &&
      isBesideComposer(composerElement, focusedElement) &&
      (composerElement.contains(focusedElement) || !isTextField(focusedElement))
    ) {
      if (performance.now() - lastBufferedAt < MAX_BUFFER_AGE_MS) appendText(bufferedText)
      bufferedText = ''
    }
    return () => document.removeEventListener('keydown', handleKeyDown)
  }, [composer, isEditable, focusEnd, appendText])
}

function isTypedCharacter(event: KeyboardEvent): boolean {
  const isShortcut = (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph')
  return [...event.key].length === 1 && !isShortcut && !event.isComposing && !event.defaultPrevented
}

const isTextField = (target: EventTarget | null) => target instanceof Element && target.matches(':read-write')

/**
 * Returns whether the target belongs to the same conversation as the composer. It does if it is in the same tab, dialog
 * or page, or if it is a tab or button that shows and hides the composer.
 */
function isBesideComposer(composer: HTMLElement, target: EventTarget | null): boolean {
  if (!(target instanceof Element) || composer.closest('[hidden], [inert], [aria-hidden=true]')) return false
  const view = composer.closest('[role=tabpanel], [role=dialog], #root')
  const controlledElement = document.getElementById(target.getAttribute('aria-controls') ?? '')
  return Boolean(target.contains(composer) || view?.contains(target) || controlledElement?.contains(composer))
}
