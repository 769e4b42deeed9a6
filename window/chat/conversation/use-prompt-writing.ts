/** What stands in the composer of a reflection and where it goes: to the end, or in the place of the last prompt. */
import { useCallback, useEffect, useRef, useState } from 'react'
import { saveNewChatDraft, takeFirstPrompt } from '../new-chat/first-prompt.ts'
import { useChatRewind } from '../rewind/use-chat-rewind.ts'
import type { ChatSession } from '../session/use-chat-session.ts'

const NOT_REWOUND = "Couldn't rewind this chat. Nothing was changed."
const NOT_RESTORED = "Couldn't restore this conversation. Please try again."
const NOT_COMMITTED = "Couldn't send the edited prompt. Your original conversation is still available to restore."

export function usePromptWriting(reflectionId: string, session: ChatSession) {
  const { sendMessage, answer, clearError, settings, status } = session
  const rewind = useChatRewind(reflectionId)
  const [text, setText] = useState('')
  const [error, setError] = useState<string | null>(null)
  /** Grows when the cursor is to go to the composer. */
  const [focusCount, setFocusCount] = useState(0)
  const isHeld = rewind.isBusy || rewind.isLoading || rewind.isLoadError

  const beginWith = useCallback(
    (next: string) => {
      setError(null)
      clearError()
      setText(next)
      setFocusCount((count) => count + 1)
    },
    [clearError],
  )

  const first = useFirstPrompt(reflectionId, sendMessage, setText)

  const submit = async (prompt: string): Promise<boolean> => {
    if (isHeld) return false
    if (!rewind.state) {
      const isSent = await sendMessage(prompt)
      if (isSent) first.sent()
      return isSent
    }
    try {
      const { messageId, previousDraft } = rewind.state
      const { id } = await rewind.commit({ messageId, draft: prompt, model: settings.model })
      setError(null)
      clearError()
      void answer(id)
      // Once the composer has emptied itself. By then one may have written on.
      setTimeout(() => setText((written) => [previousDraft, written].filter(Boolean).join(' ')))
      return true
    } catch {
      setError(NOT_COMMITTED)
      return false
    }
  }

  const latestText = useRef(text)
  latestText.current = text
  const { stage } = rewind
  const canTakeBack = !rewind.state && !isHeld && status === 'idle'
  const takeBack = useCallback(
    async (messageId: string) => {
      if (!canTakeBack) return
      await stage({ messageId, previousDraft: latestText.current }).then(
        () => beginWith(''),
        () => setError(NOT_REWOUND),
      )
    },
    [canTakeBack, stage, beginWith],
  )

  const restore = async () => {
    await rewind.restore().then(
      ({ draft }) => beginWith(draft),
      () => setError(NOT_RESTORED),
    )
  }

  return {
    value: rewind.state ? rewind.state.draft : text,
    change: (next: string) => {
      if (rewind.state) return rewind.updateDraft(next)
      setText(next)
      first.changed(next)
    },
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

/** Sends what the reflection was begun with. If that can't be stored, it stands in the composer, and goes on being kept. */
function useFirstPrompt(
  reflectionId: string,
  send: (text: string) => Promise<boolean>,
  setText: (change: (text: string) => string) => void,
) {
  const isGivenBack = useRef(false)

  useEffect(() => {
    const prompt = takeFirstPrompt(reflectionId)
    if (prompt === undefined) return
    void send(prompt).then((isSent) => {
      if (isSent) return saveNewChatDraft('')
      isGivenBack.current = true
      setText((written) => [prompt, written].filter(Boolean).join(' '))
    })
  }, [reflectionId, send, setText])

  return {
    sent() {
      if (isGivenBack.current) saveNewChatDraft('')
      isGivenBack.current = false
    },
    changed(text: string) {
      if (isGivenBack.current) saveNewChatDraft(text)
    },
  }
}
