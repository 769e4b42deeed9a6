import { useRouter } from '@tanstack/react-router'
import { format } from 'date-fns'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { type DayKey, parseDayKey } from '#shared/day-key.ts'
import {
  DEFAULT_REFLECT_REASONING_EFFORT,
  type ReflectModel,
  type ReflectReasoningEffort,
  resolveReflectModel,
} from '#shared/models.ts'
import { createReflectionContextHref } from '#shared/reflection-context-links.ts'
import { useCreateChat } from '../../data/chats.ts'
import { chatsRepository } from '../../data/repositories.ts'
import { cn } from '../../ui/cn.ts'
import {
  readJournalMemoryPreference,
  readLastUsedModel,
  readLastUsedPersona,
  readLastUsedReasoningEffort,
  saveJournalMemoryPreference,
  saveLastUsedModel,
  saveLastUsedPersona,
  saveLastUsedReasoningEffort,
} from '../chat-preferences.ts'
import type { ChatSettings } from '../chat-settings.ts'
import { ChatComposer } from '../composer/chat-composer.tsx'
import { useKeptText } from '../kept-text.ts'
import { ChatPrivacyDialog } from '../privacy/chat-privacy-dialog.tsx'
import { startFirstReply, type UnansweredPrompt } from '../session/start-reply.ts'

/** The screen fades first. */
const LEAVING_MS = 160

export interface NewChatChoices {
  model: ReflectModel
  personaId: string
  reasoningEffort: ReflectReasoningEffort
  journalMemoryEnabled: boolean
}

interface NewChatScreenProps {
  /** Told before the reflection is shown. */
  onUnanswered: (prompt: UnansweredPrompt) => void
}

/** Begins a reflection with its first prompt. */
export function NewChatScreen({ onUnanswered }: NewChatScreenProps) {
  const { history, navigate } = useRouter()
  const settings = useNewChatSettings()
  const createChat = useCreateChat()
  const { text, write, noteSent } = useKeptDraft()
  const { submit, isSubmitting, error } = useSubmission(async (written) => {
    const { model, personaId, reasoningEffort, journalMemoryEnabled } = settings
    const place = history.location
    const { chat, prompt } = await createChat.mutateAsync({ model, personaId, journalMemoryEnabled, prompt: written })
    noteSent()
    const [unanswered] = await Promise.all([
      startFirstReply({ chatId: chat.id, messageId: prompt.id, model, reasoningEffort, journalMemoryEnabled }),
      new Promise((resolve) => setTimeout(resolve, LEAVING_MS)),
    ])
    // Whoever has gone elsewhere meanwhile is not fetched back.
    if (history.location !== place) return true
    if (unanswered) onUnanswered(unanswered)
    await navigate({ to: '/reflect', search: { id: chat.id }, replace: true })
    return false
  })

  return (
    <div className="flex h-full flex-col overflow-y-auto">
      <div
        className={cn(
          'm-auto w-full max-w-[56rem] px-16 pt-20 pb-32 transition-[opacity,translate] duration-150 ease-out motion-reduce:transition-none',
          isSubmitting && '-translate-y-2 opacity-0',
        )}
      >
        <h1 className="font-book text-h1 text-ink">What's on your mind?</h1>
        <ChatPrivacyDialog />
        <div className="mt-6">
          <ChatComposer
            settings={settings}
            value={text}
            onValueChange={write}
            onSubmit={submit}
            isBusy={isSubmitting}
            autoFocus
          />
        </div>
        {error && (
          <p role="alert" className="mt-3 text-center text-label text-danger">
            {error}
          </p>
        )}
      </div>
    </div>
  )
}

/** What is typed here is kept in the journal until it is sent. */
function useKeptDraft() {
  const isSent = useRef(false)
  const save = useCallback((text: string) => {
    // The journal has forgotten what was sent. Emptied only now, the composer would take along what is typed elsewhere since.
    if (isSent.current && !text) return
    isSent.current = false
    chatsRepository.saveNewChatDraft(text).catch(() => {}) // it is still on the screen
  }, [])
  const { text, write } = useKeptText(chatsRepository.getNewChatDraft, save)
  const noteSent = () => {
    isSent.current = true
  }
  return { text, write, noteSent }
}

export interface NewEntryChat {
  /** None while the day has not been saved yet. */
  id: string | undefined
  date: DayKey
  /** Answers once there is a reflection in the place of this screen. */
  onSubmit: (prompt: string, choices: NewChatChoices) => Promise<void>
}

interface NewEntryChatScreenProps {
  entry: NewEntryChat
  /** What stood here before. */
  written: string
  /** Told of each change; of an empty text when only the day is left. */
  onWrite: (text: string) => void
}

/** The same beside a day, which is the first source. */
export function NewEntryChatScreen({ entry, written, onWrite }: NewEntryChatScreenProps) {
  const settings = useNewChatSettings()
  const [text, setText] = useState(written)
  const { submit, isSubmitting, error, clearError } = useSubmission(async (prompt) => {
    await entry.onSubmit(prompt, settings)
    return false
  })

  const mention = entry.id && mentionEntry(entry.id, entry.date)
  /** Once: whoever takes the day out again wants to ask without it. */
  const added = useRef(written && mention)
  useEffect(() => {
    if (!mention || mention === added.current) return
    added.current = mention
    setText((now) => [mention, now].filter(Boolean).join(' '))
  }, [mention])

  return (
    <div className="mx-auto flex h-full w-full max-w-[48rem] flex-col justify-end px-4 pb-4">
      {error && (
        <p role="alert" className="mb-3 text-center text-label text-danger">
          {error}
        </p>
      )}
      <ChatComposer
        settings={settings}
        contextEntryDate={entry.date}
        value={text}
        onValueChange={(next) => {
          setText(next)
          onWrite(next.replace(mention ?? '', '').trim() && next)
          clearError()
        }}
        onSubmit={submit}
        isBusy={isSubmitting}
        autoFocus
      />
    </div>
  )
}

/** The day as a source, in the form in which a message names it. */
export function mentionEntry(id: string, date: DayKey): string {
  const day = parseDayKey(date)
  return `[${day ? format(day, 'MMM d, yyyy') : date}](${createReflectionContextHref({ kind: 'entry', id, date })})`
}

/** Begins with what the user chose last, and remembers each new choice. */
function useNewChatSettings(): ChatSettings {
  const [choices, setChoices] = useState(
    (): NewChatChoices => ({
      model: resolveReflectModel(readLastUsedModel()),
      personaId: readLastUsedPersona(),
      reasoningEffort: readLastUsedReasoningEffort() ?? DEFAULT_REFLECT_REASONING_EFFORT,
      journalMemoryEnabled: readJournalMemoryPreference(),
    }),
  )
  return useMemo(() => {
    const choose = (choice: Partial<NewChatChoices>) => setChoices((now) => ({ ...now, ...choice }))
    return {
      ...choices,
      setModel: async (model) => {
        choose({ model })
        saveLastUsedModel(model)
      },
      setPersona: async (personaId) => {
        choose({ personaId })
        saveLastUsedPersona(personaId)
      },
      setJournalMemoryEnabled: async (journalMemoryEnabled) => {
        choose({ journalMemoryEnabled })
        saveJournalMemoryPreference(journalMemoryEnabled)
      },
      setReasoningEffort: (reasoningEffort) => {
        choose({ reasoningEffort })
        saveLastUsedReasoningEffort(reasoningEffort)
      },
    }
  }, [choices])
}

/** `begin` answers whether the screen goes on. Otherwise something else takes its place, and until then it stays as it is. */
function useSubmission(begin: (prompt: string) => Promise<boolean>) {
  const [isSubmitting, setSubmitting] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const submit = async (prompt: string): Promise<boolean> => {
    setSubmitting(true)
    setError(null)
    try {
      if (await begin(prompt)) setSubmitting(false)
      return true
    } catch (failure) {
      setSubmitting(false)
      setError((failure instanceof Error && failure.message) || "Couldn't create this chat. Please try again.")
      return false
    }
  }
  return { submit, isSubmitting, error, clearError: () => setError(null) }
}
