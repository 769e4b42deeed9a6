import { useQueryClient } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { ChatRecord } from '#shared/chats.ts'
import { type ReflectReasoningEffort, resolveReflectModel } from '#shared/models.ts'
import { DEFAULT_REFLECTION_PERSONA_ID } from '#shared/reflection-personas.ts'
import { refreshChats, useChat } from '../../data/chats.ts'
import { queryKeys } from '../../data/query-keys.ts'
import { chatsRepository } from '../../data/repositories.ts'
import {
  readLastUsedModel,
  saveJournalMemoryPreference,
  saveLastUsedModel,
  saveLastUsedPersona,
  saveLastUsedReasoningEffort,
} from '../chat-preferences.ts'
import type { ChatSettings } from '../chat-settings.ts'

interface StoredChatSettingsOptions {
  reasoningEffort: ReflectReasoningEffort
  setReasoningEffort: (effort: ReflectReasoningEffort) => void
  onError: (error: unknown) => void
}

/**
 * Reads and changes the settings that are stored with a reflection. Each change also becomes the default for new ones.
 * The reasoning effort isn't stored with the reflection, because it is sent with each prompt.
 */
export function useStoredChatSettings(
  chatId: string,
  { reasoningEffort, setReasoningEffort, onError }: StoredChatSettingsOptions,
) {
  const cache = useQueryClient()
  const chat = useChat(chatId)
  const { model, persona_id: personaId, journal_memory_enabled: journalMemoryEnabled = true } = chat.data ?? {}

  const settings = useMemo((): ChatSettings => {
    const saveChange = async (sendChange: () => Promise<Partial<ChatRecord>>, saveAsDefault: () => void) => {
      try {
        const changedFields = await sendChange()
        cache.setQueryData<ChatRecord | null>(
          queryKeys.reflections.byId(chatId),
          (chat) => chat && { ...chat, ...changedFields },
        )
      } catch (error) {
        onError(error)
        throw error
      }
      saveAsDefault()
      void refreshChats(cache)
    }
    return {
      model: resolveReflectModel(model, readLastUsedModel()),
      setModel: (model) =>
        saveChange(
          () => chatsRepository.updateModel(chatId, { model }),
          () => saveLastUsedModel(model),
        ),
      personaId: personaId ?? DEFAULT_REFLECTION_PERSONA_ID,
      setPersona: (id) =>
        saveChange(
          () => chatsRepository.updatePersona(chatId, id),
          () => saveLastUsedPersona(id),
        ),
      journalMemoryEnabled,
      setJournalMemoryEnabled: (isEnabled) =>
        saveChange(
          () => chatsRepository.updateJournalMemory(chatId, isEnabled),
          () => saveJournalMemoryPreference(isEnabled),
        ),
      reasoningEffort,
      setReasoningEffort: (effort) => {
        setReasoningEffort(effort)
        saveLastUsedReasoningEffort(effort)
      },
    }
  }, [cache, chatId, model, personaId, journalMemoryEnabled, reasoningEffort, setReasoningEffort, onError])

  return { settings, chat }
}
