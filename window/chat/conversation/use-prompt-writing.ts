/** What stands in the composer of a reflection and where it goes: to the end, or in the place of the last prompt. */

import { type RefObject, useCallback, useEffect, useRef, useState } from 'react'
import { chatMessagesRepository } from '../../data/repositories.ts'
import { joinTexts, useKeptText } from '../kept-text.ts'
import { saveNewChatDraft, settleFirstPrompt, takeFirstPrompt } from '../new-chat/first-prompt.ts'
import { useChatRewind } from '../rewind/use-chat-rewind.ts'
import type { ChatSession } from '../session/use-chat-session.ts'

const NOT_REWOUND = "Couldn't rewind this chat. Nothing was changed."
const NOT_RESTORED = "Couldn't restore this conversation. Please try again."
const NOT_COMMITTED = "Couldn't send the edited prompt. Your original conversation is still available to restore."

export function usePromptWriting(reflectionId: string, session: ChatSession) {
  const { sendMessage, answer, clearError, settings, status } = session
  const rewind = useChatRewind(reflectionId)
  const { text, latest, show, write, keep, isFirstPrompt } = useUnsentText(reflectionId)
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

  const giveBack = useCallback((prompt: string) => show(joinTexts(prompt, latest.current)), [show, latest])
  useFirstPrompt({ reflectionId, send: sendMessage, giveBack, isFirstPrompt })

  const submit = async (prompt: string): Promise<boolean> => {
    if (isHeld) return false
    if (!rewind.state) {
      const isSent = await sendMessage(prompt)
      if (isSent) keep('') // the composer that empties itself may be gone by now
      if (isSent) isFirstPrompt.current = false
      return isSent
    }
    try {
      const { messageId, previousDraft } = rewind.state
      const { id } = await rewind.commit({ messageId, draft: prompt, model: settings.model })
      setError(null)
      clearError()
      void answer(id)
      // Once the composer has emptied itself. By then one may have written on.
      setTimeout(() => write(joinTexts(previousDraft, latest.current)))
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
  /** Whether it is what the reflection was to begin with, which is kept as what was typed for a new one. */
  const isFirstPrompt = useRef(false)
  const read = useCallback(() => chatMessagesRepository.getUnsent(reflectionId), [reflectionId])
  const keep = useCallback(
    (text: string) => {
      if (isFirstPrompt.current) saveNewChatDraft(text)
      else chatMessagesRepository.saveUnsent(reflectionId, text).catch(() => {}) // it is still on the screen
    },
    [reflectionId],
  )
  const kept = useKeptText(read, keep)

  const { readAgain } = kept
  useEffect(() => {
    const views = openViews.get(reflectionId) ?? new Set()
    const followOther = () => isFirstPrompt.current || readAgain()
    openViews.set(reflectionId, views.add(followOther))
    return () => {
      views.delete(followOther)
      for (const follow of views) follow()
    }
  }, [reflectionId, readAgain])

  return { ...kept, keep, isFirstPrompt }
}

interface FirstPrompt {
  reflectionId: string
  send: (text: string) => Promise<boolean>
  giveBack: (prompt: string) => void
  isFirstPrompt: RefObject<boolean>
}

/** Sends what the reflection was begun with. If that can't be stored, it stands in the composer, and goes on being kept. */
function useFirstPrompt({ reflectionId, send, giveBack, isFirstPrompt }: FirstPrompt): void {
  useEffect(() => {
    const prompt = takeFirstPrompt(reflectionId)
    if (prompt === undefined) return
    void send(prompt).then((isSent) => {
      settleFirstPrompt(isSent)
      if (isSent) return
      isFirstPrompt.current = true
      giveBack(prompt)
    })
  }, [reflectionId, send, giveBack, isFirstPrompt])
}
