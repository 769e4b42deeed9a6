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

const NOTHING = { matches: [] as Range[], active: 0 }

/** Opens with Control+F on the pages that have much to read. */
export function FindInPageBar({ enabled }: { enabled: boolean }) {
  const [isOpen, setOpen] = useState(false)
  const [query, setQuery] = useState('')
  /** Each press of the shortcut selects the field's text again. */
  const [requests, setRequests] = useState(0)
  const [{ matches, active }, setFound] = useState(NOTHING)
  const field = useRef<HTMLInputElement>(null)
  const focusedBefore = useRef<Element>(null)
  const isShown = enabled && isOpen
  const hasQuery = query.trim() !== ''

  useEffect(() => {
    if (!enabled) return
    const listen = (event: globalThis.KeyboardEvent) => {
      const isShortcut = (event.metaKey || event.ctrlKey) && !event.altKey && shortcutKey(event).toLowerCase() === 'f'
      if (!isShortcut || event.defaultPrevented) return
      event.preventDefault()
      const focused = document.activeElement
      if (focused !== field.current) focusedBefore.current = focused
      const selected = selectionAsFindQuery()
      if (selected) setQuery(selected)
      setOpen(true)
      setRequests((count) => count + 1)
    }
    window.addEventListener('keydown', listen)
    return () => {
      window.removeEventListener('keydown', listen)
      setOpen(false)
    }
  }, [enabled])

  useEffect(() => {
    if (requests === 0) return
    field.current?.focus()
    field.current?.select()
  }, [requests])

  // With each request, since the page may have become another one.
  useEffect(() => {
    if (!isShown) return setFound(NOTHING)
    const frame = requestAnimationFrame(() => {
      const found = findTextMatches(document.body, query)
      setFound({ matches: found, active: Math.min(found.length, 1) })
    })
    return () => cancelAnimationFrame(frame)
  }, [isShown, query, requests])

  useEffect(() => {
    setFindHighlights(matches, active)
    return clearFindHighlights
  }, [matches, active])

  const step = (by: 1 | -1) => {
    if (matches.length === 0) return
    const next = ((active - 1 + by + matches.length) % matches.length) + 1
    setFound({ matches, active: next })
    const match = matches[next - 1]
    if (match) scrollMatchIntoView(match)
    field.current?.focus()
  }

  /** Whoever was writing writes on. */
  const close = () => {
    setOpen(false)
    if (focusedBefore.current instanceof HTMLElement) focusedBefore.current.focus({ preventScroll: true })
  }

  const press = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing || (event.key !== 'Escape' && event.key !== 'Enter')) return
    event.preventDefault()
    if (event.key === 'Escape') close()
    else step(event.shiftKey ? -1 : 1)
  }

  if (!isShown) return null
  // Above everything, notices too: they would cover what one types. An open dialog hides the page around it from screen readers, but not what comes to the page after it. So each request
  // brings a new bar.
  return createPortal(
    <search
      key={requests}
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
        onKeyDown={press}
        className="h-full min-w-0 flex-1 bg-transparent outline-none"
      />
      <span aria-live="polite" className="px-1.5 text-note text-ink-faint tabular-nums">
        {hasQuery && `${active} of ${matches.length}`}
      </span>
      <BarButton label="Previous result" disabled={matches.length === 0} onClick={() => step(-1)}>
        <ChevronUp />
      </BarButton>
      <BarButton label="Next result" disabled={matches.length === 0} onClick={() => step(1)}>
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

/** Pressed, it leaves the focus in the field. */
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
