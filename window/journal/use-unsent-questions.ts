import { useCallback, useEffect, useState } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import { entryReflectionsRepository } from '../data/repositories.ts'

/**
 * What was written for new chats beside a day and not sent, by draft. It stays with the day until it is sent or deleted, also
 * when its tab is closed.
 */
export function useUnsentQuestions(day: DayKey) {
  /** Undefined until it is read. Changed in place, since no screen has to be drawn for it. */
  const [unsent, setUnsent] = useState<Map<string, string>>()
  useEffect(() => {
    entryReflectionsRepository.listUnsent(day).then(
      (questions) => setUnsent(new Map(questions.map(({ draft_id, text }) => [draft_id, text]))),
      () => setUnsent(new Map()),
    )
  }, [day])

  const keep = useCallback(
    (draftId: string, text: string) => {
      if (text) unsent?.set(draftId, text)
      else unsent?.delete(draftId)
      entryReflectionsRepository.saveUnsent(day, draftId, text).catch(() => {}) // it is still on the screen
    },
    [day, unsent],
  )
  return { unsent, keep }
}
