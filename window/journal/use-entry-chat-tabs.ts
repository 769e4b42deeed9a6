/** Which chats stand open beside a day, in which order. A tab is a reflection, or a draft that has yet to become one. */
import { useRef, useState } from 'react'

export const FIRST_DRAFT_CHAT_ID = 'draft-0'
export const isDraftChatId = (id: string) => id.startsWith('draft-')

interface Tabs {
  ids: string[]
  active: string | undefined
}

/**
 * `chatIds` are those of the entry, the newest first; without them, as long as the day has not been saved, no tab is known to
 * be gone. The tabs begin with them, and later ones are not added by themselves.
 */
export function useEntryChatTabs(chatIds: string[] | undefined, isLoading: boolean) {
  const [tabs, setTabs] = useState<Tabs>()
  const drafts = useRef(0)
  if (!tabs && !isLoading) {
    const ids = chatIds && chatIds.length > 0 ? chatIds : [FIRST_DRAFT_CHAT_ID]
    setTabs({ ids, active: ids[0] })
  }

  const ids = (tabs?.ids ?? []).filter((id) => isDraftChatId(id) || !chatIds || chatIds.includes(id))
  const active = ids.find((id) => id === tabs?.active) ?? ids.at(-1)

  return {
    isReady: tabs !== undefined,
    ids,
    active,
    select: (id: string) => setTabs({ ids: ids.includes(id) ? ids : [...ids, id], active: id }),
    add: () => {
      drafts.current += 1
      const id = `draft-${drafts.current}`
      setTabs({ ids: [...ids, id], active: id })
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
