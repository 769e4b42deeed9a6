export const UNLOCK_MODES = ['always_ask', 'remember_on_device', 'biometric'] as const

export type UnlockMode = (typeof UNLOCK_MODES)[number]

export const DEFAULT_UNLOCK_MODE: UnlockMode = 'always_ask'

export function isUnlockMode(value: unknown): value is UnlockMode {
  return (UNLOCK_MODES as readonly unknown[]).includes(value)
}
