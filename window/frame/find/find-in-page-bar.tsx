import { ChevronDown, ChevronUp, X } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { Button } from '../../ui/button.tsx'
import { shortcutKey } from '../../ui/shortcut-key.ts'
import {
  clearFindHighlights,
  findTextMatches,
  scrollMatchIntoView,
  selectionAsFindQuery,
  setFindHighlights,
} from './find-in-page.ts'

const NO_MATCHES = { matches: [] as Range[], active: 0 }

/** The search field that finds text on the current page. Control+F opens it while `enabled` is true. */
export function FindInPageBar({ enabled }: { enabled: boolean }) {
  const [isOpen, setOpen] = useState(false)
  const [query, setQuery] = useState('')
  /** How often the shortcut was pressed. Each time, the field gets the focus and its text is selected. */
  const [shortcutCount, setShortcutCount] = useState(0)
  const [{ matches, active }, setMatches] = useState(NO_MATCHES)
  const field = useRef<HTMLInputElement>(null)
  const focusedBefore = useRef<Element>(null)
  const isShown = enabled && isOpen
  const hasQuery = query.trim() !== ''

  useEffect(() => {
    if (!enabled) return
    const handleKeyDown = (event: globalThis.KeyboardEvent) => {
      const isShortcut = (event.metaKey || event.ctrlKey) && !event.altKey && shortcutKey(event).toLowerCase() === 'f'
      if (!isShortcut || event.defaultPrevented) return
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

  // Searches again each time the shortcut is pressed, because the page may have changed since then.
  useEffect(() => {
    if (!isShown) return setMatches(NO_MATCHES)
    const frame = requestAnimationFrame(() => {
      const found = findTextMatches(document.body, query)
      setMatches({ matches: found, active: Math.min(found.length, 1) })
    })
    return () => cancelAnimationFrame(frame)
  }, [isShown, query, shortcutCount])

  useEffect(() => {
    setFindHighlights(matches, active)
    return clearFindHighlights
  }, [matches, active])

  const goToMatch = (offset: 1 | -1) => {
    if (matches.length === 0) return
    const next = ((active - 1 + offset + matches.length) % matches.length) + 1
    setMatches({ matches, active: next })
    const match = matches[next - 1]
    if (match) scrollMatchIntoView(match)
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
    else goToMatch(event.shiftKey ? -1 : 1)
  }

  if (!isShown) return null
  // The bar is above everything else, even above toasts, which would cover the typed text.
  //
  // An open dialog hides the rest of the page from screen readers, but not elements that are added later. The `key`
  // therefore adds a new bar to the page each time the shortcut is pressed.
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
        {hasQuery && `${active} of ${matches.length}`}
      </span>
      <BarButton label="Previous result" disabled={matches.length === 0} onClick={() => goToMatch(-1)}>
        <ChevronUp />
      </BarButton>
      <BarButton label="Next result" disabled={matches.length === 0} onClick={() => goToMatch(1)}>
        <ChevronDown />
      </BarButton>
      <BarButton label="Close find" onClick={close}>
        <X />
      </BarButton>
    </search>,
    document.body,
  )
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
