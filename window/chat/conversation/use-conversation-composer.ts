/**
 * Stores the text that the user types in the composer of a reflection, and sends it. Usually, the text becomes a new
 * prompt at the end of the reflection. If the user is editing the last prompt, the text replaces that prompt.
 */

import { useCallback, useEffect, useState } from 'react'
import type { RewindState } from '#shared/chats.ts'
import { chatMessagesRepository } from '../../data/repositories.ts'
import { useChatRewind } from '../rewind/use-chat-rewind.ts'
import type { ChatSession } from '../session/use-chat-session.ts'
import { appendTypedText, useSavedDraft } from '../use-saved-draft.ts'

const REWIND_ERROR = "Couldn't rewind this chat. Nothing was changed."
const RESTORE_ERROR = "Couldn't restore this conversation. Please try again."
const COMMIT_ERROR = "Couldn't send the edited prompt. Your original conversation is still available to restore."

export function useConversationComposer(reflectionId: string, session: ChatSession) {
  const { sendMessage, startEntryTurn, clearError, settings, status } = session
  const rewind = useChatRewind(reflectionId)
  const { text, latestText, write, save } = useUnsentText(reflectionId)
  const [error, setError] = useState<string | null>(null)
  /** Increased whenever the composer should get the focus. */
  const [focusTrigger, setFocusTrigger] = useState(0)
  const isReadOnly = rewind.isBusy || rewind.isLoading || rewind.isLoadError

  const replaceText = useCallback(
    (nextText: string) => {
      setError(null)
      clearError()
      write(nextText)
      setFocusTrigger((count) => count + 1)
    },
    [clearError, write],
  )

  const sendNewPrompt = async (prompt: string): Promise<boolean> => {
    const isStored = await sendMessage(prompt)
    if (isStored) save('') // the composer also empties itself, unless it has been closed in the meantime
    return isStored
  }

  /**
   * Puts back the draft that the user had typed before editing the last prompt. This waits until the composer has
   * emptied itself after sending. Text that the user has typed in the meantime is kept after the draft.
   */
  const restoreDraftAfterSending = (previousDraft: string) => {
    setTimeout(() => write(appendTypedText(previousDraft, latestText.current)))
  }

  const sendEditedPrompt = async (prompt: string, { messageId, previousDraft }: RewindState): Promise<boolean> => {
    try {
      const { id } = await rewind.commit({ messageId, draft: prompt, model: settings.model })
      setError(null)
      clearError()
      void startEntryTurn(id)
      restoreDraftAfterSending(previousDraft)
      return true
    } catch {
      setError(COMMIT_ERROR)
      return false
    }
  }

  const submit = async (prompt: string): Promise<boolean> => {
    if (isReadOnly) return false
    return rewind.state ? sendEditedPrompt(prompt, rewind.state) : sendNewPrompt(prompt)
  }

  const { stage } = rewind
  const canRewind = !rewind.state && !isReadOnly && status === 'idle'
  const rewindTo = useCallback(
    async (messageId: string) => {
      if (!canRewind) return
      await stage({ messageId, previousDraft: latestText.current }).then(
        () => replaceText(''),
        () => setError(REWIND_ERROR),
      )
    },
    [canRewind, stage, replaceText, latestText],
  )

  const restore = async () => {
    await rewind.restore().then(
      ({ draft }) => replaceText(draft),
      () => setError(RESTORE_ERROR),
    )
  }

  return {
    value: rewind.state ? rewind.state.draft : text,
    change: (nextText: string) => (rewind.state ? rewind.updateDraft(nextText) : write(nextText)),
    submit,
    /** The prompt that the user has taken back to edit it, or null. */
    rewindState: rewind.state,
    rewindTo,
    restore,
    /** True while `rewindState` is being loaded or changed, and if it couldn't be loaded. */
    isReadOnly,
    focusTrigger,
    error: error ?? rewind.error,
    dismissError: useCallback(() => setError(null), []),
    retryLoading: rewind.isLoadError ? () => void rewind.reload() : undefined,
  }
}

/** Stores the text that was typed but not sent, so that it is still there when the user opens the reflection again. */
function useUnsentText(reflectionId: string) {
  const load = useCallback(() => chatMessagesRepository.getUnsent(reflectionId), [reflectionId])
  const save = useCallback(
    (text: string) => {
      chatMessagesRepository.saveUnsent(reflectionId, text).catch(() => {}) // the text is still in the composer
    },
    [reflectionId],
  )
  const keptText = useSavedDraft(load, save)
  useReloadWhenOtherViewCloses(reflectionId, keptText.reload)
  return { ...keptText, save }
}

/** For each reflection, the `reload` functions of its open views. They load the unsent text again. */
const reloadersByReflection = new Map<string, Set<() => void>>()

/**
 * Calls `reload` when another view of the same reflection closes, because the user may have typed something there. For
 * example, a dialog can show a reflection that is also open in the panel beside a day.
 */
function useReloadWhenOtherViewCloses(reflectionId: string, reload: () => void): void {
  useEffect(() => {
    const reloaders = reloadersByReflection.get(reflectionId) ?? new Set()
    reloadersByReflection.set(reflectionId, reloaders.add(reload))
    return () => {
      reloaders.delete(reload)
      for (const reloadOtherView of reloaders) reloadOtherView()
    }
  }, [reflectionId, reload])
}
