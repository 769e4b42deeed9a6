/**
 * The open tabs of the chats beside a day. A tab contains a stored chat, or a draft that becomes one when it is sent.
 */

import { useRef, useState } from 'react'

export const FIRST_DRAFT_CHAT_ID = 'draft-0'
export const isDraftChatId = (id: string) => id.startsWith('draft-')

interface Tabs {
  ids: string[]
  active: string | undefined
}

interface KnownChats {
  /**
   * The ids of the entry's chats, newest first. Undefined while they are loading, when no tab may be closed because its
   * chat is missing.
   */
  chatIds: string[] | undefined
  /** The unsent text of drafts, by draft id. */
  unsent: ReadonlyMap<string, string> | undefined
  isLoading: boolean
}

/** Starts with a tab for each known chat and unsent draft. Chats that are added later get no tab by themselves. */
export function useEntryChatTabs({ chatIds, unsent, isLoading }: KnownChats) {
  const [tabs, setTabs] = useState<Tabs>()
  const draftCount = useRef(0)
  if (!tabs && !isLoading) {
    const unsentDrafts = [...(unsent?.keys() ?? [])]
    const knownTabs = [...(chatIds ?? []), ...unsentDrafts]
    const ids = knownTabs.length > 0 ? knownTabs : [FIRST_DRAFT_CHAT_ID]
    setTabs({ ids, active: unsentDrafts.at(-1) ?? ids[0] })
  }

  const ids = (tabs?.ids ?? []).filter((id) => isDraftChatId(id) || !chatIds || chatIds.includes(id))
  const active = ids.find((id) => id === tabs?.active) ?? ids.at(-1)
  const select = (id: string) => setTabs({ ids: ids.includes(id) ? ids : [...ids, id], active: id })

  return {
    isReady: tabs !== undefined,
    ids,
    active,
    select,
    /** Opens a closed draft that still has unsent text, or otherwise a new draft. */
    add: () => {
      const closed = [...(unsent?.keys() ?? [])].findLast((id) => !ids.includes(id))
      if (closed) return select(closed)
      do draftCount.current += 1
      while (ids.includes(`draft-${draftCount.current}`))
      select(`draft-${draftCount.current}`)
    },
    /** Closes a tab. Returns the id of the tab that is active afterwards. */
    close: (id: string): string | undefined => {
      const index = ids.indexOf(id)
      const remaining = ids.filter((other) => other !== id)
      const next = id === active ? (remaining[index] ?? remaining.at(-1)) : active
      setTabs({ ids: remaining, active: next })
      return next
    },
    /**
     * Replaces a draft by the chat that was started from it. Other tabs may have been opened or closed since the draft
     * was sent, so this changes the latest state.
     */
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
