import { ChevronDown, ChevronUp, X } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { Button } from '../../ui/button.tsx'
import { getShortcutKey } from '../../ui/shortcut-key.ts'
import {
  clearFindHighlights,
  findTextMatches,
  scrollMatchIntoView,
  selectionAsFindQuery,
  setFindHighlights,
} from './find-in-page.ts'

/** The search field that finds text on the current page. Control+F opens it while `enabled` is true. */
export function FindInPageBar({ enabled }: { enabled: boolean }) {
  const [isOpen, setOpen] = useState(false)
  const [query, setQuery] = useState('')
  /** How often the shortcut was pressed. Each time, the field gets the focus and its text is selected. */
  const [shortcutCount, setShortcutCount] = useState(0)
  const field = useRef<HTMLInputElement>(null)
  const focusedBefore = useRef<Element>(null)
  const isShown = enabled && isOpen
  const hasQuery = query.trim() !== ''

  useEffect(() => {
    if (!enabled) return
    const handleKeyDown = (event: globalThis.KeyboardEvent) => {
      if (!isFindShortcut(event) || event.defaultPrevented) return
      event.preventDefault()
      const focused = document.activeElement
      if (focused !== field.current) focusedBefore.current = focused
      const selected = selectionAsFindQuery()
      if (selected) setQuery(selected)
      setOpen(true)
      setShortcutCount((count) => count + 1)
    }
    window.addEventListener('keydown', handleKeyDown)
    return () => {
      window.removeEventListener('keydown', handleKeyDown)
      setOpen(false)
    }
  }, [enabled])

  useEffect(() => {
    if (shortcutCount === 0) return
    field.current?.focus()
    field.current?.select()
  }, [shortcutCount])

  const { matchCount, activeNumber, scrollToMatch } = useTextMatches(isShown, query, shortcutCount)
  const hasMatches = matchCount > 0
  const goToNext = () => {
    scrollToMatch(activeNumber < matchCount ? activeNumber + 1 : 1)
    field.current?.focus()
  }
  const goToPrevious = () => {
    scrollToMatch(activeNumber > 1 ? activeNumber - 1 : matchCount)
    field.current?.focus()
  }

  /** Closes the bar and returns the focus to the element that had it before, such as the editor. */
  const close = () => {
    setOpen(false)
    if (focusedBefore.current instanceof HTMLElement) focusedBefore.current.focus({ preventScroll: true })
  }

  const handleFieldKey = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing || (event.key !== 'Escape' && event.key !== 'Enter')) return
    event.preventDefault()
    if (event.key === 'Escape') close()
    else if (event.shiftKey) goToPrevious()
    else goToNext()
  }

  if (!isShown) return null
  // The bar is above everything else. Even toasts must not cover the typed text.
  //
  // While a dialog is open, screen readers ignore all elements that were added to the page before the dialog. So each
  // press of the shortcut changes the `key`, which makes React add the bar to the page again.
  return createPortal(
    <search
      key={shortcutCount}
      aria-label="Find in page"
      data-find-in-page-ignore="true"
      className="pointer-events-auto fixed top-3 right-3 z-[1000000000] flex h-10 w-[min(20rem,calc(100vw-1rem))] items-center gap-0.5 rounded-card bg-raised pr-1.5 pl-3.5 text-ui text-ink shadow-float animate-open"
    >
      <input
        ref={field}
        value={query}
        placeholder="Find"
        aria-label="Find"
        spellCheck={false}
        onChange={(event) => setQuery(event.target.value)}
        onKeyDown={handleFieldKey}
        className="h-full min-w-0 flex-1 bg-transparent outline-none"
      />
      <span aria-live="polite" className="px-1.5 text-note text-ink-faint tabular-nums">
        {hasQuery && `${activeNumber} of ${matchCount}`}
      </span>
      <BarButton label="Previous result" disabled={!hasMatches} onClick={goToPrevious}>
        <ChevronUp />
      </BarButton>
      <BarButton label="Next result" disabled={!hasMatches} onClick={goToNext}>
        <ChevronDown />
      </BarButton>
      <BarButton label="Close find" onClick={close}>
        <X />
      </BarButton>
    </search>,
    document.body,
  )
}

function isFindShortcut(event: globalThis.KeyboardEvent): boolean {
  const hasModifier = (event.metaKey || event.ctrlKey) && !event.altKey
  return hasModifier && getShortcutKey(event).toLowerCase() === 'f'
}

const NO_MATCHES = { matches: [] as Range[], activeNumber: 0 }

/**
 * Finds and highlights the query on the page while the bar is shown. `activeNumber` is the number of the selected
 * match, or 0 if there are no matches. Change `refreshKey` to search again when the page may have changed.
 */
function useTextMatches(isShown: boolean, query: string, refreshKey: number) {
  const [{ matches, activeNumber }, setMatches] = useState(NO_MATCHES)

  useEffect(() => {
    if (!isShown) return setMatches(NO_MATCHES)
    const frame = requestAnimationFrame(() => {
      const newMatches = findTextMatches(document.body, query)
      setMatches({ matches: newMatches, activeNumber: newMatches.length > 0 ? 1 : 0 })
    })
    return () => cancelAnimationFrame(frame)
  }, [isShown, query, refreshKey])

  useEffect(() => {
    setFindHighlights(matches, activeNumber)
    return clearFindHighlights
  }, [matches, activeNumber])

  const scrollToMatch = (number: number) => {
    const match = matches[number - 1]
    if (!match) return
    setMatches({ matches, activeNumber: number })
    scrollMatchIntoView(match)
  }

  return { matchCount: matches.length, activeNumber, scrollToMatch }
}

interface BarButtonProps {
  label: string
  disabled?: boolean
  onClick: () => void
  children: ReactNode
}

/** A button that leaves the focus in the text field when it is clicked. */
function BarButton({ label, ...props }: BarButtonProps) {
  return (
    <Button
      variant="ghost"
      size="icon-sm"
      aria-label={label}
      onPointerDown={(event) => event.preventDefault()}
      onMouseDown={(event) => event.preventDefault()}
      {...props}
    />
  )
}
