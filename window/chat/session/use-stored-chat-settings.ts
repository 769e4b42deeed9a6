import { useQueryClient } from '@tanstack/react-query'
import { useCallback, useMemo, useState } from 'react'
import type { ChatRecord } from '#shared/chats.ts'
import { DEFAULT_REFLECT_REASONING_EFFORT, type ReflectReasoningEffort, resolveReflectModel } from '#shared/models.ts'
import { DEFAULT_REFLECTION_PERSONA_ID } from '#shared/reflection-personas.ts'
import { refreshChats, useChat } from '../../data/chats.ts'
import { queryKeys } from '../../data/query-keys.ts'
import { chatsRepository } from '../../data/repositories.ts'
import {
  readLastUsedModel,
  readLastUsedReasoningEffort,
  saveJournalMemoryPreference,
  saveLastUsedModel,
  saveLastUsedPersona,
  saveLastUsedReasoningEffort,
} from '../chat-preferences.ts'
import type { ChatSettings } from '../chat-settings.ts'

/**
 * Reads and changes the settings that are stored with a reflection. Each change also becomes the default for new
 * reflections. The reasoning effort isn't stored with the reflection, because it is sent with each prompt.
 */
export function useStoredChatSettings(chatId: string, onError: (error: unknown) => void) {
  const chat = useChat(chatId)
  const { model, persona_id: personaId, journal_memory_enabled: journalMemoryEnabled = true } = chat.data ?? {}
  const [reasoningEffort, setReasoningEffort] = useState<ReflectReasoningEffort>(
    () => readLastUsedReasoningEffort() ?? DEFAULT_REFLECT_REASONING_EFFORT,
  )
  const applyChange = useApplyChange(chatId, onError)

  const settings = useMemo(
    (): ChatSettings => ({
      model: resolveReflectModel(model, readLastUsedModel()),
      personaId: personaId ?? DEFAULT_REFLECTION_PERSONA_ID,
      journalMemoryEnabled,
      reasoningEffort,
      setModel: async (newModel) => {
        await applyChange(chatsRepository.updateModel(chatId, { model: newModel }))
        saveLastUsedModel(newModel)
      },
      setPersona: async (newPersonaId) => {
        await applyChange(chatsRepository.updatePersona(chatId, newPersonaId))
        saveLastUsedPersona(newPersonaId)
      },
      setJournalMemoryEnabled: async (isEnabled) => {
        await applyChange(chatsRepository.updateJournalMemory(chatId, isEnabled))
        saveJournalMemoryPreference(isEnabled)
      },
      setReasoningEffort: (effort) => {
        setReasoningEffort(effort)
        saveLastUsedReasoningEffort(effort)
      },
    }),
    [chatId, model, personaId, journalMemoryEnabled, reasoningEffort, applyChange],
  )

  return { settings, chat }
}

/**
 * Returns a function that waits until a change of the settings is stored, and then updates the page. If the change
 * can't be stored, the function calls `onError` and rejects.
 */
function useApplyChange(chatId: string, onError: (error: unknown) => void) {
  const cache = useQueryClient()
  return useCallback(
    async (request: Promise<Partial<ChatRecord>>) => {
      try {
        const changedFields = await request
        cache.setQueryData<ChatRecord | null>(
          queryKeys.reflections.byId(chatId),
          (chat) => chat && { ...chat, ...changedFields },
        )
      } catch (error) {
        onError(error)
        throw error
      }
      void refreshChats(cache)
    },
    [cache, chatId, onError],
  )
}
