import { createContext, type ReactNode, useContext, useLayoutEffect, useState } from 'react'

/** What the current page puts into the title bar. */
export interface TitleBarContent {
  /** Buttons at the right. */
  trailingActions?: ReactNode
  /** Items of the page's "more" menu. */
  actionMenuItems?: ReactNode
  /** Asks the title bar to step back while the user writes. */
  fadeOut?: boolean
}

// Two contexts, so that a page which fills the slot isn't drawn again for it.
const ContentContext = createContext<TitleBarContent | undefined>(undefined)
const SetContentContext = createContext<((content: TitleBarContent | undefined) => void) | undefined>(undefined)

const noContent: TitleBarContent = {}

export function TitleBarSlotsProvider({ children }: { children: ReactNode }) {
  const [content = noContent, setContent] = useState<TitleBarContent>()
  return (
    <SetContentContext value={setContent}>
      <ContentContext value={content}>{children}</ContentContext>
    </SetContentContext>
  )
}

/** For pages only, never for a view inside a peek. The content leaves the title bar together with its page. */
export function useTitleBarContent(content: TitleBarContent | undefined): void {
  const setContent = useContext(SetContentContext)
  useLayoutEffect(() => {
    if (!setContent || !content) return
    setContent(content)
    return () => setContent(undefined)
  }, [setContent, content])
}

/** Nothing outside the open journal, where no page has actions. */
export function useTitleBarContentSlot(): TitleBarContent | undefined {
  return useContext(ContentContext)
}
