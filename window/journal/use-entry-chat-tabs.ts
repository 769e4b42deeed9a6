/** Which chats stand open beside a day, in which order. A tab is a reflection, or a draft that has yet to become one. */

import { useRef, useState } from 'react'

export const FIRST_DRAFT_CHAT_ID = 'draft-0'
export const isDraftChatId = (id: string) => id.startsWith('draft-')

interface Tabs {
  ids: string[]
  active: string | undefined
}

interface KnownChats {
  /** Those of the entry, the newest first. As long as they are being read, no tab is known to be gone. */
  chatIds: string[] | undefined
  /** What was written in drafts and not sent, by draft. */
  unsent: ReadonlyMap<string, string> | undefined
  isLoading: boolean
}

/** The tabs begin with all that is known. Later chats are not added by themselves. */
export function useEntryChatTabs({ chatIds, unsent, isLoading }: KnownChats) {
  const [tabs, setTabs] = useState<Tabs>()
  const drafts = useRef(0)
  if (!tabs && !isLoading) {
    const written = [...(unsent?.keys() ?? [])]
    const known = [...(chatIds ?? []), ...written]
    const ids = known.length > 0 ? known : [FIRST_DRAFT_CHAT_ID]
    setTabs({ ids, active: written.at(-1) ?? ids[0] })
  }

  const ids = (tabs?.ids ?? []).filter((id) => isDraftChatId(id) || !chatIds || chatIds.includes(id))
  const active = ids.find((id) => id === tabs?.active) ?? ids.at(-1)
  const select = (id: string) => setTabs({ ids: ids.includes(id) ? ids : [...ids, id], active: id })

  return {
    isReady: tabs !== undefined,
    ids,
    active,
    select,
    /** What was written in a tab that is closed comes back first. */
    add: () => {
      const closed = [...(unsent?.keys() ?? [])].findLast((id) => !ids.includes(id))
      if (closed) return select(closed)
      do drafts.current += 1
      while (ids.includes(`draft-${drafts.current}`))
      select(`draft-${drafts.current}`)
    },
    /** Answers the tab that is active then. */
    close: (id: string): string | undefined => {
      const at = ids.indexOf(id)
      const left = ids.filter((other) => other !== id)
      const next = id === active ? (left[at] ?? left.at(-1)) : active
      setTabs({ ids: left, active: next })
      return next
    },
    /** Others may have been opened and closed since it was sent. */
    replace: (draftId: string, chatId: string) =>
      setTabs(
        (now) =>
          now && {
            ids: now.ids.map((id) => (id === draftId ? chatId : id)),
            active: now.active === draftId ? chatId : now.active,
          },
      ),
  }
}
