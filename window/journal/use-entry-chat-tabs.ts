/**
 * Manages the open tabs in the chat panel beside a day's entry. Each tab contains a stored chat, or a draft that
 * becomes a stored chat when the user sends it.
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
   * The ids of the entry's chats, newest first, or undefined while they are loading. Once they are loaded, tabs whose
   * chat isn't in this list are closed.
   */
  chatIds: string[] | undefined
  /** The unsent questions of new chats, by the id of their draft. */
  unsent: ReadonlyMap<string, string> | undefined
  isLoading: boolean
}

/**
 * Manages the tabs of an entry's chats. At first, each known chat and each unsent draft has a tab. Chats that are added
 * later don't get a tab automatically.
 */
export function useEntryChatTabs({ chatIds, unsent, isLoading }: KnownChats) {
  const [tabs, setTabs] = useState<Tabs>()
  const lastDraftNumber = useRef(0)
  const getUnsentDraftIds = () => [...(unsent?.keys() ?? [])]
  if (!tabs && !isLoading) setTabs(createInitialTabs(chatIds ?? [], getUnsentDraftIds()))

  const currentTabs = removeDeletedChats(tabs, chatIds)
  const { ids, active } = currentTabs
  const select = (id: string) => setTabs({ ids: ids.includes(id) ? ids : [...ids, id], active: id })
  const createDraftId = (): string => {
    lastDraftNumber.current += 1
    const id = `draft-${lastDraftNumber.current}`
    return ids.includes(id) ? createDraftId() : id
  }

  return {
    isReady: tabs !== undefined,
    ids,
    active,
    select,
    /** Opens a closed draft that still has unsent text, or otherwise a new draft. */
    add: () => {
      const closedDraftId = getUnsentDraftIds().findLast((id) => !ids.includes(id))
      select(closedDraftId ?? createDraftId())
    },
    /** Closes a tab. Returns the id of the tab that is active afterwards. */
    close: (closedId: string): string | undefined => {
      const remainingTabs = closeTab(currentTabs, closedId)
      setTabs(remainingTabs)
      return remainingTabs.active
    },
    replace: (draftId: string, chatId: string) => {
      // Other tabs may have been opened or closed since the draft was sent, so change the latest state.
      setTabs((latestTabs) => latestTabs && replaceTab(latestTabs, draftId, chatId))
    },
  }
}

function removeDeletedChats(tabs: Tabs | undefined, chatIds: string[] | undefined): Tabs {
  const ids = (tabs?.ids ?? []).filter((id) => isDraftChatId(id) || !chatIds || chatIds.includes(id))
  return { ids, active: ids.find((id) => id === tabs?.active) ?? ids.at(-1) }
}

/** Removes a tab. If it was active, the next one becomes active, or the last one if there is no next. */
function closeTab({ ids, active }: Tabs, closedId: string): Tabs {
  const remainingIds = ids.filter((id) => id !== closedId)
  const nextId = remainingIds[ids.indexOf(closedId)] ?? remainingIds.at(-1)
  return { ids: remainingIds, active: closedId === active ? nextId : active }
}

function replaceTab({ ids, active }: Tabs, oldId: string, newId: string): Tabs {
  return { ids: ids.map((id) => (id === oldId ? newId : id)), active: active === oldId ? newId : active }
}

function createInitialTabs(chatIds: string[], unsentDraftIds: string[]): Tabs {
  const ids = [...chatIds, ...unsentDraftIds]
  if (ids.length === 0) return { ids: [FIRST_DRAFT_CHAT_ID], active: FIRST_DRAFT_CHAT_ID }
  return { ids, active: unsentDraftIds.at(-1) ?? ids[0] }
}
