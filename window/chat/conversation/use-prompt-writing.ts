/** What stands in the composer of a reflection and where it goes: to the end, or in the place of the last prompt. */

import { useCallback, useEffect, useState } from 'react'
import { chatMessagesRepository } from '../../data/repositories.ts'
import { appendTypedText, useKeptText } from '../kept-text.ts'
import { useChatRewind } from '../rewind/use-chat-rewind.ts'
import type { ChatSession } from '../session/use-chat-session.ts'

const NOT_REWOUND = "Couldn't rewind this chat. Nothing was changed."
const NOT_RESTORED = "Couldn't restore this conversation. Please try again."
const NOT_COMMITTED = "Couldn't send the edited prompt. Your original conversation is still available to restore."

export function usePromptWriting(reflectionId: string, session: ChatSession) {
  const { sendMessage, answer, clearError, settings, status } = session
  const rewind = useChatRewind(reflectionId)
  const { text, latest, write, keep } = useUnsentText(reflectionId)
  const [error, setError] = useState<string | null>(null)
  /** Grows when the cursor is to go to the composer. */
  const [focusCount, setFocusCount] = useState(0)
  const isHeld = rewind.isBusy || rewind.isLoading || rewind.isLoadError

  const beginWith = useCallback(
    (next: string) => {
      setError(null)
      clearError()
      write(next)
      setFocusCount((count) => count + 1)
    },
    [clearError, write],
  )

  const submit = async (prompt: string): Promise<boolean> => {
    if (isHeld) return false
    if (!rewind.state) {
      const isSent = await sendMessage(prompt)
      if (isSent) keep('') // the composer that empties itself may be gone by now
      return isSent
    }
    try {
      const { messageId, previousDraft } = rewind.state
      const { id } = await rewind.commit({ messageId, draft: prompt, model: settings.model })
      setError(null)
      clearError()
      void answer(id)
      // Once the composer has emptied itself. By then one may have written on.
      setTimeout(() => write(appendTypedText(previousDraft, latest.current)))
      return true
    } catch {
      setError(NOT_COMMITTED)
      return false
    }
  }

  const { stage } = rewind
  const canTakeBack = !rewind.state && !isHeld && status === 'idle'
  const takeBack = useCallback(
    async (messageId: string) => {
      if (!canTakeBack) return
      await stage({ messageId, previousDraft: latest.current }).then(
        () => beginWith(''),
        () => setError(NOT_REWOUND),
      )
    },
    [canTakeBack, stage, beginWith, latest],
  )

  const restore = async () => {
    await rewind.restore().then(
      ({ draft }) => beginWith(draft),
      () => setError(NOT_RESTORED),
    )
  }

  return {
    value: rewind.state ? rewind.state.draft : text,
    change: (next: string) => (rewind.state ? rewind.updateDraft(next) : write(next)),
    submit,
    /** The last prompt while it is being written anew. */
    rewound: rewind.state,
    takeBack,
    restore,
    isHeld,
    focusCount,
    error: error ?? rewind.error,
    dismissError: useCallback(() => setError(null), []),
    retryLoading: rewind.isLoadError ? () => void rewind.reload() : undefined,
  }
}

/** The views of each reflection. A dialog can show one that also stands beside the day under it. */
const openViews = new Map<string, Set<() => void>>()

/** Whoever leaves in the middle of a thought finds it there again. */
function useUnsentText(reflectionId: string) {
  const read = useCallback(() => chatMessagesRepository.getUnsent(reflectionId), [reflectionId])
  const keep = useCallback(
    (text: string) => {
      chatMessagesRepository.saveUnsent(reflectionId, text).catch(() => {}) // it is still on the screen
    },
    [reflectionId],
  )
  const kept = useKeptText(read, keep)

  const { readAgain } = kept
  useEffect(() => {
    const views = openViews.get(reflectionId) ?? new Set()
    openViews.set(reflectionId, views.add(readAgain))
    return () => {
      views.delete(readAgain)
      for (const follow of views) follow()
    }
  }, [reflectionId, readAgain])

  return { ...kept, keep }
}
