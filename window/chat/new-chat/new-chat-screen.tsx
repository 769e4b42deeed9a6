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
import { ChatPrivacyDialog } from '../privacy/chat-privacy-dialog.tsx'
import { startReplyOrReturnPrompt, type UnansweredPrompt } from '../session/start-reply.ts'
import { useSavedDraft } from '../use-saved-draft.ts'

/** How long the screen fades out before the new reflection opens. */
const FADE_OUT_MS = 160

export interface NewChatChoices {
  model: ReflectModel
  personaId: string
  reasoningEffort: ReflectReasoningEffort
  journalMemoryEnabled: boolean
}

interface NewChatScreenProps {
  /** Called before the reflection opens, if its first reply could not be started. The reflection then tries again. */
  onUnanswered: (prompt: UnansweredPrompt) => void
}

/** The screen on which the user starts a reflection by writing the first prompt. */
export function NewChatScreen({ onUnanswered }: NewChatScreenProps) {
  const { history, navigate } = useRouter()
  const settings = useNewChatSettings()
  const createChat = useCreateChat()
  const { text, write, ignoreClearing } = useStoredDraft()
  const { submit, isSubmitting, error } = usePromptSubmission(async (promptText) => {
    const { model, personaId, reasoningEffort, journalMemoryEnabled } = settings
    const startLocation = history.location
    const { chat, prompt } = await createChat.mutateAsync({
      model,
      personaId,
      journalMemoryEnabled,
      prompt: promptText,
    })
    ignoreClearing()
    const [unansweredPrompt] = await Promise.all([
      startReplyOrReturnPrompt({ chatId: chat.id, messageId: prompt.id, model, reasoningEffort, journalMemoryEnabled }),
      new Promise((resolve) => setTimeout(resolve, FADE_OUT_MS)),
    ])
    // Don't open the reflection if the user has already gone to another screen.
    if (history.location !== startLocation) return true
    if (unansweredPrompt) onUnanswered(unansweredPrompt)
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

/** Stores the prompt in the journal while it is typed, so that it isn't lost when the user leaves the screen. */
function useStoredDraft() {
  const ignoresClearing = useRef(false)
  const save = useCallback((text: string) => {
    if (ignoresClearing.current && text === '') return
    ignoresClearing.current = false
    chatsRepository.saveNewChatDraft(text).catch(() => {}) // the text is still on the screen
  }, [])
  const { text, write } = useSavedDraft(chatsRepository.getNewChatDraft, save)
  /**
   * Call this after sending a message. The composer then clears itself, and its empty text must not be saved as the
   * draft. The stored draft has already been deleted, and the user may have typed a new one on another screen, which
   * the empty text would overwrite.
   */
  const ignoreClearing = () => {
    ignoresClearing.current = true
  }
  return { text, write, ignoreClearing }
}

export interface NewEntryChat {
  /** The id of the entry. Undefined until the entry is saved for the first time. */
  id: string | undefined
  date: DayKey
  /** Starts the reflection. Resolves when the reflection has replaced this screen. */
  onSubmit: (prompt: string, choices: NewChatChoices) => Promise<void>
}

interface NewEntryChatScreenProps {
  entry: NewEntryChat
  /** The text that was typed earlier but not sent. */
  initialText: string
  /**
   * Called with the text after each change. If the text contains only the mention of the entry, it is called with an
   * empty text.
   */
  onWrite: (text: string) => void
}

/**
 * The composer for the first message of a reflection that is shown beside a day. The text begins with a mention of the
 * day's entry.
 */
export function NewEntryChatScreen({ entry, initialText, onWrite }: NewEntryChatScreenProps) {
  const settings = useNewChatSettings()
  const [text, setText] = useState(initialText)
  const { submit, isSubmitting, error, clearError } = usePromptSubmission(async (prompt) => {
    await entry.onSubmit(prompt, settings)
    return false
  })

  const mention = entry.id && createEntryMention(entry.id, entry.date)
  // Add the mention only once. A user who removes it wants to ask without the entry.
  const addedMention = useRef(initialText && mention)
  useEffect(() => {
    if (!mention || mention === addedMention.current) return
    addedMention.current = mention
    setText((previousText) => [mention, previousText].filter(Boolean).join(' '))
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
        onValueChange={(newText) => {
          const isOnlyMention = newText.replace(mention ?? '', '').trim() === ''
          setText(newText)
          onWrite(isOnlyMention ? '' : newText)
          clearError()
        }}
        onSubmit={submit}
        isBusy={isSubmitting}
        autoFocus
      />
    </div>
  )
}

/** Returns a Markdown link that mentions the entry in a message. */
export function createEntryMention(id: string, date: DayKey): string {
  const day = parseDayKey(date)
  const title = day ? format(day, 'MMM d, yyyy') : date
  const href = createReflectionContextHref({ kind: 'entry', id, date })
  return `[${title}](${href})`
}

/** Starts with the settings that the user chose last, and stores each change for the next reflection. */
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
    const updateChoices = (choice: Partial<NewChatChoices>) => setChoices((previous) => ({ ...previous, ...choice }))
    return {
      ...choices,
      setModel: async (model) => {
        updateChoices({ model })
        saveLastUsedModel(model)
      },
      setPersona: async (personaId) => {
        updateChoices({ personaId })
        saveLastUsedPersona(personaId)
      },
      setJournalMemoryEnabled: async (journalMemoryEnabled) => {
        updateChoices({ journalMemoryEnabled })
        saveJournalMemoryPreference(journalMemoryEnabled)
      },
      setReasoningEffort: (reasoningEffort) => {
        updateChoices({ reasoningEffort })
        saveLastUsedReasoningEffort(reasoningEffort)
      },
    }
  }, [choices])
}

/**
 * Submits the first prompt of a reflection, and tracks whether the submission is still running or has failed.
 * `startChat` returns whether this screen stays open. If it doesn't, the screen stays disabled until the reflection
 * replaces it.
 */
function usePromptSubmission(startChat: (prompt: string) => Promise<boolean>) {
  const [isSubmitting, setSubmitting] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const submit = async (prompt: string): Promise<boolean> => {
    setSubmitting(true)
    setError(null)
    try {
      const staysOpen = await startChat(prompt)
      if (staysOpen) setSubmitting(false)
      return true
    } catch (failure) {
      setSubmitting(false)
      setError((failure instanceof Error && failure.message) || "Couldn't create this chat. Please try again.")
      return false
    }
  }
  return { submit, isSubmitting, error, clearError: () => setError(null) }
}
