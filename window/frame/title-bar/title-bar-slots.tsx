import { createContext, type ReactNode, useContext, useLayoutEffect, useState } from 'react'

/** The parts of the title bar that the current page provides. */
export interface TitleBarContent {
  /** Buttons for the right side. */
  trailingActions?: ReactNode
  /**
   * The button that shows or hides the chats beside a day. While the chats are open, the button is next to their tabs.
   */
  chatToggle?: ReactNode
  /** Items of the page's "more" menu. */
  actionMenuItems?: ReactNode
  /** Whether to fade out the title bar, because the user is typing. */
  fadeOut?: boolean
}

/** The open chats of a day, which have tabs in the title bar. */
export interface EntryChatTabsModel {
  panelId: string
  tabs: { id: string; label: string; responding: boolean; closable: boolean }[]
  active: string | undefined
  onSelect: (id: string) => void
  onClose: (id: string) => void
  onAdd: () => void
  canAdd: boolean
}

const contentSlot = createSlot<TitleBarContent>()
const chatsSlot = createSlot<EntryChatTabsModel>()

export function TitleBarSlotsProvider({ children }: { children: ReactNode }) {
  return (
    <contentSlot.Provider defaultContent={{}}>
      <chatsSlot.Provider>{children}</chatsSlot.Provider>
    </contentSlot.Provider>
  )
}

/**
 * Shows the given content in the title bar while the calling page is open. Don't use this in a dialog, because the
 * title bar belongs to the page below it.
 */
export const useTitleBarContent = contentSlot.useShowContent
export const useTitleBarChats = chatsSlot.useShowContent

/** Returns what the current page shows in the title bar. Undefined while no journal is open, as on the lock screen. */
export const useTitleBarContentSlot = contentSlot.useCurrentContent
/** Returns the tabs of the chats that are open beside a day of the journal, or undefined if there are none. */
export const useTitleBarChatsSlot = chatsSlot.useCurrentContent

/**
 * Creates a provider component and two hooks. One hook lets a page show its own content in the title bar, and the other
 * one returns this content.
 */
function createSlot<Content>() {
  // Use separate contexts for the content and its setter, so that a page that only sets the content doesn't render
  // again when the content changes.
  const ContentContext = createContext<Content | undefined>(undefined)
  const SetContentContext = createContext<((content: Content | undefined) => void) | undefined>(undefined)

  return {
    Provider({ defaultContent, children }: { defaultContent?: Content; children: ReactNode }) {
      const [initialContent] = useState(defaultContent) // keeps the same object in all renders
      const [pageContent, setPageContent] = useState<Content>()
      return (
        <SetContentContext value={setPageContent}>
          <ContentContext value={pageContent ?? initialContent}>{children}</ContentContext>
        </SetContentContext>
      )
    },
    useShowContent(content: Content | undefined): void {
      const setContent = useContext(SetContentContext)
      useLayoutEffect(() => {
        if (!setContent || !content) return
        setContent(content)
        return () => setContent(undefined)
      }, [setContent, content])
    },
    useCurrentContent: () => useContext(ContentContext),
  }
}
