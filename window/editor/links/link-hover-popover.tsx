import { LinkToolbarExtension } from '@blocknote/core/extensions'
import { useExtension, usePortalElement } from '@blocknote/react'
import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import { Popover, PopoverContent } from '../../ui/popover.tsx'
import { useJournalBlockNoteEditor } from '../schema.ts'
import { type EditedLink, EditorLinkForm } from './link-form.tsx'

const CLOSE_DELAY_MS = 250

type ShownLink = EditedLink & { element: HTMLElement }

/** Shows the link under the mouse or at the cursor, and lets the user edit it. */
export function LinkHoverPopover() {
  const editor = useJournalBlockNoteEditor()
  const container = usePortalElement()
  const popover = useRef<HTMLDivElement>(null)
  const { link, close, closeSoon, keepOpen } = useShownLink(popover)

  return (
    <Popover
      open={link !== null}
      onOpenChange={(isOpen, { reason }) => {
        if (isOpen) return
        close()
        if (reason === 'escape-key') editor.focus()
      }}
    >
      {link && (
        <PopoverContent
          ref={popover}
          container={container}
          anchor={link.element}
          side="top"
          align="start"
          sideOffset={10}
          initialFocus={false}
          finalFocus={false}
          className="w-96 max-w-[calc(100vw-1.25rem)] p-1.5"
          onMouseEnter={keepOpen}
          onMouseLeave={closeSoon}
          onBlur={closeSoon}
        >
          <EditorLinkForm url={link.url} text={link.text} range={link.range} autoFocus={false} setToolbarOpen={close} />
        </PopoverContent>
      )}
    </Popover>
  )
}

/** Tracks which link the popover shows. It closes shortly after the mouse has left the link and the popover. */
function useShownLink(popover: RefObject<HTMLDivElement | null>) {
  const editor = useJournalBlockNoteEditor()
  const links = useExtension(LinkToolbarExtension)
  const [link, setLink] = useState<ShownLink | null>(null)

  const isPopoverFocused = () => popover.current?.contains(document.activeElement) ?? false
  const close = () => setLink(null)
  const { closeSoon, keepOpen } = useCloseTimer(() => {
    if (!isPopoverFocused()) close()
  })

  const showOrClose = useEffectEvent((found: ReturnType<typeof links.getLinkAtSelection>) => {
    const element = found && editor.isEditable ? links.getLinkElementAtPos(found.range.from) : null
    if (!found || !element) return close()
    keepOpen()
    setLink({ url: found.mark.attrs.href, text: found.text, range: found.range, element })
  })
  const showLinkAtCursor = useEffectEvent(() => showOrClose(links.getLinkAtSelection()))
  const handleMouseOver = useEffectEvent(({ target }: MouseEvent) => {
    const element = findLinkElement(target)
    if (element && !isPopoverFocused()) showOrClose(links.getLinkAtElement(element))
  })
  const handleMouseOut = useEffectEvent(({ target, relatedTarget }: MouseEvent) => {
    const element = findLinkElement(target)
    const isStillOnLink = findLinkElement(relatedTarget) === element
    if (element && !isStillOnLink) closeSoon()
  })

  useEffect(() => {
    const listeners = new AbortController()
    const { signal } = listeners
    editor.domElement?.addEventListener('mouseover', (event) => handleMouseOver(event), { signal })
    editor.domElement?.addEventListener('mouseout', (event) => handleMouseOut(event), { signal })
    const stopSelection = editor.onSelectionChange(() => showLinkAtCursor())
    const stopChange = editor.onChange(() => showLinkAtCursor())
    return () => {
      listeners.abort()
      stopSelection()
      stopChange()
    }
  }, [editor])

  return { link, close, closeSoon, keepOpen }
}

/** Returns a function that closes the popover after a short delay, and one that keeps it open instead. */
function useCloseTimer(close: () => void) {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const keepOpen = () => clearTimeout(timer.current)
  const closeSoon = () => {
    keepOpen()
    timer.current = setTimeout(close, CLOSE_DELAY_MS)
  }
  useEffect(() => () => clearTimeout(timer.current), [])
  return { closeSoon, keepOpen }
}

const findLinkElement = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('a[data-inline-content-type="link"]') : null
