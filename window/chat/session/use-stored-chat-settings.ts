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

interface Effort {
  reasoningEffort: ReflectReasoningEffort
  setReasoningEffort: (effort: ReflectReasoningEffort) => void
  onFailure: (failure: unknown) => void
}

/** What a reflection keeps of its settings. The effort belongs to each reply, and only the window remembers the last one. */
export function useStoredChatSettings(chatId: string, { reasoningEffort, setReasoningEffort, onFailure }: Effort) {
  const cache = useQueryClient()
  const chat = useChat(chatId)
  const { model, persona_id: personaId, journal_memory_enabled: journalMemoryEnabled = true } = chat.data ?? {}

  const settings = useMemo((): ChatSettings => {
    const change = async (request: () => Promise<Partial<ChatRecord>>, remember: () => void) => {
      try {
        const changed = await request()
        cache.setQueryData<ChatRecord | null>(
          queryKeys.reflections.byId(chatId),
          (chat) => chat && { ...chat, ...changed },
        )
      } catch (failure) {
        onFailure(failure)
        throw failure
      }
      remember()
      void refreshChats(cache)
    }
    return {
      model: resolveReflectModel(model, readLastUsedModel()),
      setModel: (model) =>
        change(
          () => chatsRepository.updateModel(chatId, { model }),
          () => saveLastUsedModel(model),
        ),
      personaId: personaId ?? DEFAULT_REFLECTION_PERSONA_ID,
      setPersona: (id) =>
        change(
          () => chatsRepository.updatePersona(chatId, id),
          () => saveLastUsedPersona(id),
        ),
      journalMemoryEnabled,
      setJournalMemoryEnabled: (isEnabled) =>
        change(
          () => chatsRepository.updateJournalMemory(chatId, isEnabled),
          () => saveJournalMemoryPreference(isEnabled),
        ),
      reasoningEffort,
      setReasoningEffort: (effort) => {
        setReasoningEffort(effort)
        saveLastUsedReasoningEffort(effort)
      },
    }
  }, [cache, chatId, model, personaId, journalMemoryEnabled, reasoningEffort, setReasoningEffort, onFailure])

  return { settings, chat }
}
