import { useCallback, useEffect, useState } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import { entryReflectionsRepository } from '../data/repositories.ts'

/**
 * Loads and stores the unsent questions of a day's new chats, by draft id. A question is kept until it is sent or
 * deleted, even if its tab is closed.
 */
export function useUnsentQuestions(day: DayKey) {
  /**
   * The map is undefined until the questions are loaded. It is changed in place, since a change doesn't need to render
   * anything.
   */
  const [unsent, setUnsent] = useState<Map<string, string>>()
  useEffect(() => {
    void loadUnsentQuestions(day).then(setUnsent)
  }, [day])

  const saveQuestion = useCallback(
    (draftId: string, text: string) => {
      if (text) unsent?.set(draftId, text)
      else unsent?.delete(draftId)
      entryReflectionsRepository.saveUnsent(day, draftId, text).catch(() => {}) // the text is still in the composer
    },
    [day, unsent],
  )
  return { unsent, saveQuestion }
}

async function loadUnsentQuestions(day: DayKey): Promise<Map<string, string>> {
  try {
    const questions = await entryReflectionsRepository.listUnsent(day)
    return new Map(questions.map(({ draft_id, text }) => [draft_id, text]))
  } catch {
    return new Map()
  }
}
