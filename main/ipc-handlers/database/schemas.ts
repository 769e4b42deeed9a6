/**
 * The schemas for the arguments of the "db:" requests. All objects are strict: an unknown key makes the whole payload
 * invalid. Handlers must use the parsed value, because some schemas trim texts.
 */

import { z } from 'zod'
import { CHAT_MESSAGE_KINDS, CHAT_NAME_MAX_LENGTH } from '#shared/chats.ts'
import { DAY_KEY_PATTERN } from '#shared/day-key.ts'
import { REFLECT_MODEL_VALUES } from '#shared/models.ts'
import {
  REFLECTION_PERSONA_INSTRUCTIONS_MAX_LENGTH,
  REFLECTION_PERSONA_NAME_MAX_LENGTH,
} from '#shared/reflection-personas.ts'
import { collapseLineBreaks, DISPLAY_NAME_MAX_LENGTH, SPELLCHECK_LANGUAGE_CODES } from '#shared/settings.ts'

/** Accepts UUIDs of any version, because old rows and rows from the backend may have another version than new ones. */
export const uuid = z.guid()
/**
 * Checks the form but not the calendar: "2024-13-45" passes, while "2024-1-05" fails.
 */
const dayKey = z.string().regex(DAY_KEY_PATTERN, 'Expected YYYY-MM-DD')
const model = z.enum(REFLECT_MODEL_VALUES)
/** Accepts more than UUIDs, because built-in personas have ids such as "builtin:default". */
const personaId = z.string().min(1).max(64)

/**
 * The key updated_at may be null but not missing, so a caller can't forget to say which version it
 * edited. Null as content stands for an emptied entry.
 */
export const entryUpsertSchema = z.strictObject({
  entry_date: dayKey,
  content: z.string().nullish(),
  updated_at: z.string().nullable(),
})

/**
 * The payload is the bare number. A string such as "5" is refused, not converted.
 */
export const finishOldestUnfinishedEntriesSchema = z.int().min(1).max(500)

/**
 * Any string is accepted as the type, and keys can be left out.
 */
export const threadUpdateSchema = z.strictObject({
  name: z.string().nullish(),
  type: z.string().nullish(),
  summary: z.string().nullish(),
})

/**
 * The type decides which key is required: an entry is pinned by its day, the others by their id.
 * An entry with an id instead of a day is therefore invalid.
 */
export const pinTargetSchema = z.discriminatedUnion('type', [
  z.strictObject({ type: z.literal('moment'), id: uuid }),
  z.strictObject({ type: z.literal('thread'), id: uuid }),
  z.strictObject({ type: z.literal('reflection'), id: uuid }),
  z.strictObject({ type: z.literal('entry'), entryDate: dayKey }),
])

/**
 * An empty list is valid, and so is a repeated id.
 */
export const pinnedReorderSchema = z.strictObject({ orderedIds: z.array(uuid).max(500) })

/**
 * The comparison is exact, so "en-us" is refused although it differs from a supported code only in
 * case.
 */
const spellcheckerLanguage = z
  .string()
  .refine((code) => SPELLCHECK_LANGUAGE_CODES.includes(code), 'Unsupported spellchecker locale')

/** Removes the line breaks of a pasted name before checking its length. */
const displayName = z.string().transform(collapseLineBreaks).pipe(z.string().max(DISPLAY_NAME_MAX_LENGTH))

/**
 * A missing key means no change to that setting, while null as display_name clears the name. The
 * list of languages can be left out but not emptied.
 */
export const settingsUpdateSchema = z.strictObject({
  first_day_of_week: z.enum(['sunday', 'monday']).optional(),
  spellchecker_languages: z.array(spellcheckerLanguage).min(1).max(10).optional(),
  display_name: displayName.nullish(),
})

/**
 * Trimming comes before the length checks, so a name of only spaces is too short, and spaces
 * around a name don't count towards its maximum.
 */
export const reflectionPersonaCreateSchema = z.strictObject({
  name: z.string().trim().min(1).max(REFLECTION_PERSONA_NAME_MAX_LENGTH),
  instructions: z.string().trim().min(1).max(REFLECTION_PERSONA_INSTRUCTIONS_MAX_LENGTH),
})

/**
 * Stays strict and still requires both texts, so an update replaces the name and the instructions
 * together.
 */
export const reflectionPersonaUpdateSchema = reflectionPersonaCreateSchema.extend({ id: uuid })

export const reflectionPersonaDeleteSchema = z.strictObject({ id: uuid })

const DAY_MS = 86_400_000

export const journalReflectionsRangeSchema = z
  .strictObject({ fromDate: z.iso.date(), toDate: z.iso.date() })
  .refine(({ fromDate, toDate }) => {
    // Dates without a time are parsed as midnight UTC, so the difference is a whole number of
    // days. From 2024-01-01 to 2025-01-01 it is 366, which is still allowed because a leap year is
    // that long; the same day twice gives 0.
    const days = (Date.parse(toDate) - Date.parse(fromDate)) / DAY_MS
    return days >= 0 && days <= 366
  }, 'Journal range must be ordered and at most one year')

export const unsentTextSchema = z.string()

export const chatCreateSchema = z.strictObject({
  model,
  name: z.string().max(CHAT_NAME_MAX_LENGTH).nullish(),
  personaId: personaId.optional(),
  journalMemoryEnabled: z.boolean().optional(),
  prompt: z.string().trim().min(1),
})

/**
 * Unlike at creation, the name can't be null or empty here.
 */
export const chatRenameSchema = z.strictObject({ name: z.string().min(1).max(CHAT_NAME_MAX_LENGTH) })

export const chatModelUpdateSchema = z.strictObject({ model })

export const chatPersonaUpdateSchema = z.strictObject({ personaId })

export const chatJournalMemoryUpdateSchema = z.strictObject({ enabled: z.boolean() })

export const messagePageSchema = z.strictObject({
  before: z.string().optional(),
  limit: z.int().min(1).optional(),
})

/**
 * The content isn't trimmed, so a single space is a valid message.
 */
export const chatMessageAppendSchema = z.strictObject({
  chat_id: uuid,
  role: z.enum(['user', 'assistant']),
  message_kind: z.enum(CHAT_MESSAGE_KINDS).optional(),
  content: z.string().min(1),
  model: model.nullish(),
})

export const unsentQuestionSchema = z.strictObject({ entry_date: dayKey, draft_id: z.string(), text: z.string() })

export const entryReflectionCreateSchema = z.strictObject({
  entry_id: uuid,
  model,
  persona_id: personaId.optional(),
  journal_memory_enabled: z.boolean().optional(),
  prompt: z.string().trim().min(1),
})
