import { LinkToolbarExtension } from '@blocknote/core/extensions'
import { useExtension, usePortalElement } from '@blocknote/react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { Popover, PopoverContent } from '../../ui/popover.tsx'
import { useJournalBlockNoteEditor } from '../schema.ts'
import { type EditedLink, EditorLinkForm } from './link-form.tsx'

const CLOSE_DELAY_MS = 250

type ShownLink = EditedLink & { element: HTMLElement }

/** Shows the link under the mouse or at the cursor, and lets the user edit it. */
export function LinkHoverPopover() {
  const editor = useJournalBlockNoteEditor()
  const links = useExtension(LinkToolbarExtension)
  const container = usePortalElement()
  const [link, setLink] = useState<ShownLink | null>(null)
  const popover = useRef<HTMLDivElement>(null)
  const closeTimer = useRef<ReturnType<typeof setTimeout>>(undefined)

  const isFocused = () => popover.current?.contains(document.activeElement) ?? false
  const keepOpen = () => clearTimeout(closeTimer.current)
  const closeSoon = () => {
    keepOpen()
    closeTimer.current = setTimeout(() => !isFocused() && setLink(null), CLOSE_DELAY_MS)
  }

  const show = useEffectEvent((found: ReturnType<typeof links.getLinkAtSelection>) => {
    const element = found && editor.isEditable ? links.getLinkElementAtPos(found.range.from) : null
    if (!found || !element) return setLink(null)
    keepOpen()
    setLink({ url: found.mark.attrs.href, text: found.text, range: found.range, element })
  })
  const showAtCursor = useEffectEvent(() => show(links.getLinkAtSelection()))
  const followPointer = useEffectEvent(({ type, target, relatedTarget }: MouseEvent) => {
    const element = findLinkElement(target)
    if (!element) return
    if (type === 'mouseover') {
      if (!isFocused()) show(links.getLinkAtElement(element))
    } else if (findLinkElement(relatedTarget) !== element) closeSoon()
  })

  useEffect(() => {
    const text = editor.domElement
    const handlePointer = (event: MouseEvent) => followPointer(event)
    text?.addEventListener('mouseover', handlePointer)
    text?.addEventListener('mouseout', handlePointer)
    const stopSelection = editor.onSelectionChange(() => showAtCursor())
    const stopChange = editor.onChange(() => showAtCursor())
    return () => {
      text?.removeEventListener('mouseover', handlePointer)
      text?.removeEventListener('mouseout', handlePointer)
      stopSelection()
      stopChange()
      clearTimeout(closeTimer.current)
    }
  }, [editor])

  return (
    <Popover
      open={link !== null}
      onOpenChange={(isOpen, { reason }) => {
        if (isOpen) return
        setLink(null)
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
          <EditorLinkForm
            url={link.url}
            text={link.text}
            range={link.range}
            autoFocus={false}
            setToolbarOpen={() => setLink(null)}
          />
        </PopoverContent>
      )}
    </Popover>
  )
}

const findLinkElement = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('a[data-inline-content-type="link"]') : null
