import { useMemo, useState } from 'react'
import { flushSync } from 'react-dom'
import type { DayKey } from '#shared/day-key.ts'
import { ChatConversation } from '../chat/conversation/chat-conversation.tsx'
import { mentionEntry, type NewChatChoices, NewEntryChatScreen } from '../chat/new-chat/new-chat-screen.tsx'
import { startFirstReply, type UnansweredPrompt } from '../chat/session/start-reply.ts'
import { useActiveTurnTracker } from '../chat/session/use-active-turns.ts'
import { useCreateEntryChat, useEntryChats } from '../data/entry-chats.ts'
import { useTitleBarChats } from '../frame/title-bar/title-bar-slots.tsx'
import { cn } from '../ui/cn.ts'
import { Spinner } from '../ui/spinner.tsx'
import { isDraftChatId, useEntryChatTabs } from './use-entry-chat-tabs.ts'
import { useUnsentQuestions } from './use-unsent-questions.ts'

interface EntryChatsPanelProps {
  id: string
  date: DayKey
  entryId: string | undefined
  isEntryLoading: boolean
  open: boolean
  /** Answers the id of the entry as it stands. */
  saveEntry: () => Promise<string>
}

/** The chats begun beside a day. Closed, they go on out of sight. */
export function EntryChatsPanel({ id, date, entryId, isEntryLoading, open, saveEntry }: EntryChatsPanelProps) {
  const chats = useEntryChats(entryId)
  const { unsent, keep } = useUnsentQuestions(date)
  const isLoading = isEntryLoading || (entryId !== undefined && chats.isLoading) || !unsent
  // A day without an entry has none, also when it had some: it may be deleted elsewhere.
  const chatIds = useMemo(() => (entryId ? chats.data?.map((chat) => chat.id) : []), [entryId, chats.data])
  const tabs = useEntryChatTabs({ chatIds, unsent, isLoading })
  const { ids, active } = tabs
  const start = useChatStart({ panelId: id, date, entryId, saveEntry, keep, replaceTab: tabs.replace })
  const responding = useActiveTurnTracker(ids.filter((tab) => !isDraftChatId(tab)))

  // A tab is drawn when it is first looked at, and goes on from then.
  const [seen] = useState(() => new Set<string>())
  if (active) seen.add(active)

  const names = new Map(chats.data?.map((chat) => [chat.id, chat.name]))
  const labelOf = (tab: string) => (isDraftChatId(tab) ? 'New chat' : names.get(tab)?.trim() || 'Untitled chat')

  const close = (tab: string) => {
    if (start.isHeld(tab)) return
    const next = tabs.close(tab)
    requestAnimationFrame(() => document.getElementById(next ? `${id}-tab-${next}` : `${id}-add`)?.focus())
  }
  const titleBarTabs = ids.map((tab) => ({
    id: tab,
    label: labelOf(tab),
    responding: responding.has(tab),
    closable: !start.isHeld(tab),
  }))
  useTitleBarChats(
    open
      ? {
          panelId: id,
          tabs: titleBarTabs,
          active,
          onSelect: tabs.select,
          onClose: close,
          onAdd: tabs.add,
          canAdd: tabs.isReady,
        }
      : undefined,
  )

  return (
    <aside
      id={id}
      aria-label="Entry chats"
      inert={!open}
      aria-hidden={!open}
      className={cn(
        'absolute inset-0 overflow-hidden border-line bg-page transition duration-(--time-move) motion-reduce:transition-none @min-[50rem]/journal:relative @min-[50rem]/journal:border-l',
        !open && 'pointer-events-none translate-x-4 opacity-0',
      )}
    >
      {!tabs.isReady && <Spinner aria-label="Loading chats" className="absolute inset-0 m-auto appear-late" />}
      {tabs.isReady && !active && (
        <p className="grid h-full place-items-center text-ui text-ink-soft">Start a new chat with +.</p>
      )}
      {ids.map((tab) => (
        <div
          key={tab}
          role="tabpanel"
          id={`${id}-content-${tab}`}
          aria-labelledby={`${id}-tab-${tab}`}
          hidden={tab !== active}
          className="h-full"
        >
          {isDraftChatId(tab) && seen.has(tab) && (
            <NewEntryChatScreen
              entry={{ id: entryId, date, onSubmit: (prompt, choices) => start.begin(tab, prompt, choices) }}
              written={unsent?.get(tab) ?? ''}
              onWrite={(text) => keep(tab, text)}
            />
          )}
          {!isDraftChatId(tab) && seen.has(tab) && (
            <ChatConversation
              reflectionId={tab}
              presentation="panel"
              contextEntryDate={date}
              isActive={open && tab === active}
              firstPrompt={start.firstPrompts.find(({ chatId }) => chatId === tab)}
              onFirstPromptStarted={() => start.noteAnswering(tab)}
            />
          )}
        </div>
      ))}
    </aside>
  )
}

interface ChatStart extends Pick<EntryChatsPanelProps, 'date' | 'entryId' | 'saveEntry'> {
  panelId: string
  keep: (draftId: string, text: string) => void
  replaceTab: (draftId: string, chatId: string) => void
}

/** Turns a draft into a reflection in the same tab. Meanwhile the tab can't be closed. */
function useChatStart({ panelId, date, entryId, saveEntry, keep, replaceTab }: ChatStart) {
  const { mutateAsync: createChat } = useCreateEntryChat()
  const [starting, setStarting] = useState<readonly string[]>([])
  const [firstPrompts, setFirstPrompts] = useState<readonly UnansweredPrompt[]>([])

  const begin = async (draftId: string, written: string, choices: NewChatChoices) => {
    const { reasoningEffort, ...settings } = choices
    // The composer that sends lets go of the focus.
    const focused = document.activeElement
    const panel = document.getElementById(`${panelId}-content-${draftId}`)
    const hadFocus = focused === document.body || panel?.contains(focused)
    setStarting((drafts) => [...drafts, draftId])
    try {
      const savedId = await saveEntry()
      // Sent before the day had an id, the prompt could not name it yet.
      const isNameless = !entryId && settings.journalMemoryEnabled
      const prompt = isNameless ? `${mentionEntry(savedId, date)} ${written}` : written
      const { reflection, promptMessageId } = await createChat({ entryId: savedId, prompt, ...settings })
      keep(draftId, '')
      const first = { chatId: reflection.id, messageId: promptMessageId, reasoningEffort, ...settings }
      const unanswered = await startFirstReply(first)
      if (unanswered) setFirstPrompts((prompts) => [...prompts, unanswered])
      flushSync(() => replaceTab(draftId, reflection.id)) // the next frame may come before its tab
      if (hadFocus) requestAnimationFrame(() => document.getElementById(`${panelId}-tab-${reflection.id}`)?.focus())
    } finally {
      setStarting((drafts) => drafts.filter((id) => id !== draftId))
    }
  }

  return {
    begin,
    firstPrompts,
    noteAnswering: (chatId: string) =>
      setFirstPrompts((prompts) => prompts.filter((prompt) => prompt.chatId !== chatId)),
    isHeld: (tab: string) => starting.includes(tab),
  }
}
