import { useMemo, useState } from 'react'
import { flushSync } from 'react-dom'
import type { DayKey } from '#shared/day-key.ts'
import { ChatConversation } from '../chat/conversation/chat-conversation.tsx'
import { createEntryMention, type NewChatChoices, NewEntryChatScreen } from '../chat/new-chat/new-chat-screen.tsx'
import { startReplyOrReturnPrompt, type UnansweredPrompt } from '../chat/session/start-reply.ts'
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
  /** Saves the entry and returns its id. */
  saveEntry: () => Promise<string>
}

/**
 * The panel with the chats that were started on a day's page. The panel stays mounted when it is closed, so the chats
 * continue in the background.
 */
export function EntryChatsPanel({ id, date, entryId, isEntryLoading, open, saveEntry }: EntryChatsPanelProps) {
  const chats = useEntryChats(entryId)
  const { unsent, saveQuestion } = useUnsentQuestions(date)
  const isLoading = isEntryLoading || (entryId !== undefined && chats.isLoading) || !unsent
  // If there is no entry, use an empty list and not `undefined`. The tabs then close when the entry is deleted, for
  // example on another device.
  const chatIds = useMemo(() => (entryId ? chats.data?.map((chat) => chat.id) : []), [entryId, chats.data])
  const tabs = useEntryChatTabs({ chatIds, unsent, isLoading })
  const { ids, active } = tabs
  const newChats = useNewChats({ panelId: id, date, entryId, saveEntry, saveQuestion, replaceTab: tabs.replace })
  const responding = useActiveTurnTracker(ids.filter((tab) => !isDraftChatId(tab)))

  // A tab is rendered when it is first opened, and stays mounted from then on.
  const [openedTabs] = useState(() => new Set<string>())
  if (active) openedTabs.add(active)

  const names = new Map(chats.data?.map((chat) => [chat.id, chat.name]))
  const getTabLabel = (tab: string) => (isDraftChatId(tab) ? 'New chat' : names.get(tab)?.trim() || 'Untitled chat')

  const close = (tab: string) => {
    if (newChats.isStarting(tab)) return
    const next = tabs.close(tab)
    requestAnimationFrame(() => document.getElementById(next ? `${id}-tab-${next}` : `${id}-add`)?.focus())
  }
  const titleBarTabs = ids.map((tab) => ({
    id: tab,
    label: getTabLabel(tab),
    responding: responding.has(tab),
    closable: !newChats.isStarting(tab),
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
          {isDraftChatId(tab) && openedTabs.has(tab) && (
            <NewEntryChatScreen
              entry={{ id: entryId, date, onSubmit: (prompt, choices) => newChats.start(tab, prompt, choices) }}
              initialText={unsent?.get(tab) ?? ''}
              onWrite={(text) => saveQuestion(tab, text)}
            />
          )}
          {!isDraftChatId(tab) && openedTabs.has(tab) && (
            <ChatConversation
              reflectionId={tab}
              presentation="panel"
              contextEntryDate={date}
              isActive={open && tab === active}
              firstPrompt={newChats.firstPrompts.find(({ chatId }) => chatId === tab)}
              onFirstPromptStarted={() => newChats.removeFirstPrompt(tab)}
            />
          )}
        </div>
      ))}
    </aside>
  )
}

interface NewChatsOptions extends Pick<EntryChatsPanelProps, 'date' | 'entryId' | 'saveEntry'> {
  panelId: string
  saveQuestion: (draftId: string, text: string) => void
  replaceTab: (draftId: string, chatId: string) => void
}

/** Turns a draft into a chat in the same tab. The tab can't be closed until the chat has started. */
function useNewChats({ panelId, date, entryId, saveEntry, saveQuestion, replaceTab }: NewChatsOptions) {
  const { mutateAsync: createChat } = useCreateEntryChat()
  const [starting, setStarting] = useState<readonly string[]>([])
  const [firstPrompts, setFirstPrompts] = useState<readonly UnansweredPrompt[]>([])

  const startChat = async (draftId: string, question: string, choices: NewChatChoices) => {
    const { reasoningEffort, ...settings } = choices
    const wasFocused = isTabContentFocused(panelId, draftId)
    setStarting((draftIds) => [...draftIds, draftId])
    try {
      const savedEntryId = await saveEntry()
      // The prompt mentions the entry by its id. If the entry didn't exist yet when the user sent the prompt, add the
      // mention now.
      const lacksMention = !entryId && settings.journalMemoryEnabled
      const prompt = lacksMention ? `${createEntryMention(savedEntryId, date)} ${question}` : question
      const { reflection, promptMessageId } = await createChat({ entryId: savedEntryId, prompt, ...settings })
      saveQuestion(draftId, '')
      const firstPrompt = { chatId: reflection.id, messageId: promptMessageId, reasoningEffort, ...settings }
      const unansweredPrompt = await startReplyOrReturnPrompt(firstPrompt)
      if (unansweredPrompt) setFirstPrompts((prompts) => [...prompts, unansweredPrompt])
      // Render the new tab immediately, because it gets the focus in the next frame and has to exist by then.
      flushSync(() => replaceTab(draftId, reflection.id))
      if (wasFocused) focusTabSoon(panelId, reflection.id)
    } finally {
      setStarting((draftIds) => draftIds.filter((id) => id !== draftId))
    }
  }

  return {
    start: startChat,
    firstPrompts,
    removeFirstPrompt: (chatId: string) =>
      setFirstPrompts((prompts) => prompts.filter((prompt) => prompt.chatId !== chatId)),
    isStarting: (tab: string) => starting.includes(tab),
  }
}

/**
 * Whether the focus is in this tab. The composer loses the focus when the user submits it. The focus is then on the
 * page's body, so this counts too.
 */
function isTabContentFocused(panelId: string, tab: string): boolean {
  const { activeElement } = document
  const content = document.getElementById(`${panelId}-content-${tab}`)
  return activeElement === document.body || Boolean(content?.contains(activeElement))
}

function focusTabSoon(panelId: string, tab: string): void {
  requestAnimationFrame(() => document.getElementById(`${panelId}-tab-${tab}`)?.focus())
}
