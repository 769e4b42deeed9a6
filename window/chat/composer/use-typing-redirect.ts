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
      const isForComposer =
        isTypedCharacter(event) && !isTextField(target) && isInSameConversation(target, composerElement)
      if (!isForComposer) return
      const isForButton = key === ' ' // the space bar presses the focused button
      if (!isEditable) bufferCharacter(event)
      else if (!isForButton) focusEnd() // the browser then types the character into the composer
    }
    document.addEventListener('keydown', handleKeyDown)
    return () => document.removeEventListener('keydown', handleKeyDown)
  }, [composer, isEditable, focusEnd])

  useLayoutEffect(() => {
    const canInsertText = isEditable && composer.current && isFocusInConversation(composer.current)
    if (canInsertText) insertBufferedText(appendText)
  }, [composer, isEditable, appendText])
}

function bufferCharacter(event: KeyboardEvent): void {
  // Don't buffer a space as the first character, because the space bar presses the focused button.
  const isForButton = event.key === ' ' && bufferedText === ''
  if (isForButton) return
  event.preventDefault()
  bufferedText += event.key
  lastBufferedAt = performance.now()
}

function insertBufferedText(appendText: (text: string) => void): void {
  const isExpired = performance.now() - lastBufferedAt >= MAX_BUFFER_AGE_MS
  if (bufferedText && !isExpired) appendText(bufferedText)
  bufferedText = ''
}

/**
 * Returns whether the focus is in the same conversation as the composer. Returns false if a text field other than the
 * composer has the focus.
 */
function isFocusInConversation(composer: HTMLElement): boolean {
  const { activeElement } = document
  const isInOtherTextField = isTextField(activeElement) && !composer.contains(activeElement)
  return isInSameConversation(activeElement, composer) && !isInOtherTextField
}

function isTypedCharacter(event: KeyboardEvent): boolean {
  const isSingleCharacter = [...event.key].length === 1 // unlike "Enter" or "ArrowUp"
  const isShortcut = (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph')
  return isSingleCharacter && !isShortcut && !event.isComposing && !event.defaultPrevented
}

const isTextField = (target: EventTarget | null) => target instanceof Element && target.matches(':read-write')

/**
 * Returns whether an element belongs to the composer's conversation. This is true for elements in the same tab, dialog
 * or page, and for the tab or button that shows and hides the composer. While the composer is hidden, the result is
 * always false.
 */
function isInSameConversation(element: EventTarget | null, composer: HTMLElement): boolean {
  const isComposerHidden = composer.closest('[hidden], [inert], [aria-hidden=true]') !== null
  if (!(element instanceof Element) || isComposerHidden) return false

  const view = composer.closest('[role=tabpanel], [role=dialog], #root')
  const isInSameView = view?.contains(element) === true
  const isAroundComposer = element.contains(composer)
  const controlledElement = document.getElementById(element.getAttribute('aria-controls') ?? '')
  const showsAndHidesComposer = controlledElement?.contains(composer) === true
  return isInSameView || isAroundComposer || showsAndHidesComposer
}
