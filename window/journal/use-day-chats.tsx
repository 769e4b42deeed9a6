import { MessageCircle } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { PanelToggle } from '../frame/title-bar/panel-toggle.tsx'
import { lazyView } from '../lazy-view.tsx'
import { toast } from '../ui/toast.tsx'
import type { Day } from './use-day.ts'

const EntryChatsPanel = lazyView(() => import('./entry-chats-panel.tsx'), 'EntryChatsPanel')

const PANEL_ID = 'entry-chats-panel'

interface DayChats {
  isOpen: boolean
  /** For the title bar. */
  toggle: ReactNode
  /** Absent until the chats are first opened; then it stays. */
  panel: ReactNode
}

/** The chats beside a day's page. */
export function useDayChats(day: Day, opensAtOnce: boolean, closeOverview: () => void): DayChats {
  const { autosave, entry, hasWritten } = day
  const [isOpen, setOpen] = useState(opensAtOnce)
  const [wasOpened, setOpened] = useState(opensAtOnce)
  const button = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    setOpen(opensAtOnce)
    if (opensAtOnce) setOpened(true)
  }, [opensAtOnce])

  const change = () => {
    if (!isOpen) {
      closeOverview()
      // The first source of a new chat is the day, which has to be in the journal for it.
      if (!entry?.id && hasWritten) {
        autosave.saveNow().catch(() => toast.error("Couldn't save the entry for this chat.", { duration: 4000 }))
      }
      setOpened(true)
    }
    setOpen(!isOpen)
    // The button moves with the panel, and would leave the focus behind.
    requestAnimationFrame(() => {
      if (document.activeElement === document.body) button.current?.focus()
    })
  }
  const latestChange = useRef(change)
  latestChange.current = change

  const saveEntry = useCallback(async (): Promise<string> => {
    const { entry, hasWritten } = autosave.state
    if (!hasWritten) throw new Error('Write something in the entry before starting a chat.')
    return entry?.is_finished ? entry.id : (await autosave.saveNow()).id
  }, [autosave])

  const toggle = useMemo(
    () => (
      <PanelToggle
        ref={button}
        label="Entry chats"
        shown="chats"
        panelId={PANEL_ID}
        isOpen={isOpen}
        onClick={() => latestChange.current()}
      >
        <MessageCircle />
      </PanelToggle>
    ),
    [isOpen],
  )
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
