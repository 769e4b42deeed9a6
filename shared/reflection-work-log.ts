/**
 * The work log of a reply: what the AI wrote and which tools it used before the final text. It is stored as JSON with
 * the reply.
 */

import { cutText } from './cut-text.ts'
import type { ReflectionWorkLog } from './reflection-turn.ts'

export const REFLECTION_WORK_LOG_VERSION = 1

const MAX_DURATION_MS = 24 * 60 * 60 * 1000
const MAX_WORK_LOG_ITEMS = 256
const MAX_COMMENTARY_LENGTH = 16_000
const TOOL_NAME_PATTERN = /^[A-Za-z0-9_:-]{1,128}$/

type WorkLogItem = ReflectionWorkLog['items'][number]

/** Returns the valid part of a stored work log, or null if there is none. */
export function parseStoredReflectionWorkLog(stored: string | null | undefined): ReflectionWorkLog | null {
  if (!stored) return null
  try {
    return sanitizeReflectionWorkLog(JSON.parse(stored))
  } catch {
    return null
  }
}

export function serializeReflectionWorkLog(log: unknown): string | null {
  const validLog = sanitizeReflectionWorkLog(log)
  return validLog && JSON.stringify(validLog)
}

/** Returns the work log with only its valid items and known fields. Returns null if no item is valid. */
export function sanitizeReflectionWorkLog(value: unknown): ReflectionWorkLog | null {
  if (typeof value !== 'object' || value === null) return null
  const { version, duration_ms: duration, items: storedItems } = value as Record<string, unknown>
  if (version !== REFLECTION_WORK_LOG_VERSION || !Array.isArray(storedItems)) return null
  if (typeof duration !== 'number' || !Number.isFinite(duration) || duration < 0) return null
  const items = storedItems
    .slice(0, MAX_WORK_LOG_ITEMS)
    .map(sanitizeItem)
    .filter((item) => item !== null)
  if (items.length === 0) return null
  return { version, duration_ms: Math.min(Math.round(duration), MAX_DURATION_MS), items }
}

function sanitizeItem(value: unknown): WorkLogItem | null {
  if (typeof value !== 'object' || value === null) return null
  const { type, content, name } = value as Record<string, unknown>
  if (type === 'commentary' && typeof content === 'string' && content.trim()) {
    return { type, content: cutText(content.trim(), MAX_COMMENTARY_LENGTH) }
  }
  if (type === 'tool' && typeof name === 'string' && TOOL_NAME_PATTERN.test(name.trim())) {
    return { type, name: name.trim() }
  }
  return null
}
