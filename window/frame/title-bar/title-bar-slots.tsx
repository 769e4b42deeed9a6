import { createContext, type ReactNode, useContext, useLayoutEffect, useState } from 'react'

/** What the current page puts into the title bar. */
export interface TitleBarContent {
  /** Buttons at the right. */
  trailingActions?: ReactNode
  /** Shows and hides the chats of a day; stands beside them while they are open. */
  chatToggle?: ReactNode
  /** Items of the page's "more" menu. */
  actionMenuItems?: ReactNode
  /** Asks the title bar to step back while the user writes. */
  fadeOut?: boolean
}

/** The chats beside a day, whose tabs stand in the title bar. */
export interface EntryChatTabsModel {
  panelId: string
  tabs: { id: string; label: string; responding: boolean; closable: boolean }[]
  active: string | undefined
  onSelect: (id: string) => void
  onClose: (id: string) => void
  onAdd: () => void
  canAdd: boolean
}

const content = createSlot<TitleBarContent>()
const chats = createSlot<EntryChatTabsModel>()

export function TitleBarSlotsProvider({ children }: { children: ReactNode }) {
  return (
    <content.Provider initially={{}}>
      <chats.Provider>{children}</chats.Provider>
    </content.Provider>
  )
}

/** For pages only, never for a view inside a peek. The content leaves the title bar together with its page. */
export const useTitleBarContent = content.useFill
export const useTitleBarChats = chats.useFill

/** Nothing outside the open journal, where no page has actions. */
export const useTitleBarContentSlot = content.useSlot
/** Nothing while no chats are open beside a day. */
export const useTitleBarChatsSlot = chats.useSlot

function createSlot<Content>() {
  // Two contexts, so that a page which fills the slot isn't drawn again for it.
  const ContentContext = createContext<Content | undefined>(undefined)
  const SetContentContext = createContext<((content: Content | undefined) => void) | undefined>(undefined)

  return {
    Provider({ initially, children }: { initially?: Content; children: ReactNode }) {
      const [empty] = useState(initially)
      const [content = empty, setContent] = useState<Content>()
      return (
        <SetContentContext value={setContent}>
          <ContentContext value={content}>{children}</ContentContext>
        </SetContentContext>
      )
    },
    useFill(content: Content | undefined): void {
      const setContent = useContext(SetContentContext)
      useLayoutEffect(() => {
        if (!setContent || !content) return
        setContent(content)
        return () => setContent(undefined)
      }, [setContent, content])
    },
    useSlot: () => useContext(ContentContext),
  }
}
