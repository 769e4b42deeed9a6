import { MessageCircle } from 'lucide-react'
import { type ReactNode, type RefObject, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { PanelToggle } from '../frame/title-bar/panel-toggle.tsx'
import { lazyView } from '../lazy-view.tsx'
import { toast } from '../ui/toast.tsx'
import type { Autosave } from './autosave.ts'
import type { Day } from './use-day.ts'

const EntryChatsPanel = lazyView(() => import('./entry-chats-panel.tsx'), 'EntryChatsPanel')

const PANEL_ID = 'entry-chats-panel'

interface DayChats {
  isOpen: boolean
  /** The title bar button that opens and closes the panel. */
  toggle: ReactNode
  /**
   * The panel is first rendered when the user opens the chats. From then on it stays rendered, even while it is closed.
   */
  panel: ReactNode
}

/** Controls the panel with the chats beside a day's page. */
export function useDayChats(day: Day, shouldBeOpen: boolean, closeOverview: () => void): DayChats {
  const { autosave, entry, hasWrittenContent } = day
  const [isOpen, setOpen] = useState(shouldBeOpen)
  const [wasOpened, setOpened] = useState(shouldBeOpen)
  useEffect(() => {
    setOpen(shouldBeOpen)
    if (shouldBeOpen) setOpened(true)
  }, [shouldBeOpen])

  const openPanel = () => {
    closeOverview()
    // A new chat starts with this entry as its first source, so the entry has to be saved.
    if (!entry?.id && hasWrittenContent) {
      autosave.saveEntry().catch(() => toast.error("Couldn't save the entry for this chat.", { duration: 4000 }))
    }
    setOpened(true)
    setOpen(true)
  }
  const toggle = useChatPanelToggle(isOpen, () => (isOpen ? setOpen(false) : openPanel()))
  const saveEntry = useCallback(() => saveEntryForChat(autosave), [autosave])

  const panel = wasOpened && (
    <EntryChatsPanel
      id={PANEL_ID}
      date={day.day}
      entryId={entry?.id}
      isEntryLoading={entry === undefined && !day.error}
      open={isOpen}
      saveEntry={saveEntry}
    />
  )
  return { isOpen, toggle, panel }
}

/**
 * Returns the button for the title bar. The button is memoized, because the title bar renders again whenever it
 * receives a new element.
 */
function useChatPanelToggle(isOpen: boolean, onToggle: () => void): ReactNode {
  const button = useRef<HTMLButtonElement>(null)
  const latestOnToggle = useRef(onToggle)
  latestOnToggle.current = onToggle

  return useMemo(() => {
    const handleClick = () => {
      latestOnToggle.current()
      restoreFocus(button)
    }
    return (
      <PanelToggle
        ref={button}
        label="Entry chats"
        panelName="chats"
        panelId={PANEL_ID}
        isOpen={isOpen}
        onClick={handleClick}
      >
        <MessageCircle />
      </PanelToggle>
    )
  }, [isOpen])
}

/**
 * Focuses the button again if nothing has the focus. The button moves when the panel opens or closes, and can lose the
 * focus then.
 */
function restoreFocus(button: RefObject<HTMLButtonElement | null>): void {
  requestAnimationFrame(() => {
    const isNothingFocused = document.activeElement === document.body
    if (isNothingFocused) button.current?.focus()
  })
}

/** Saves the entry, so that a chat can use it as a source. Returns the entry's id. */
async function saveEntryForChat(autosave: Autosave): Promise<string> {
  const { entry, hasWrittenContent } = autosave.state
  if (!hasWrittenContent) throw new Error('Write something in the entry before starting a chat.')
  if (entry?.is_finished) return entry.id
  const savedEntry = await autosave.saveEntry()
  return savedEntry.id
}
