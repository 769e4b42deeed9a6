import type { SettingsSnapshot } from '../settings.ts'

export interface SettingsRequests {
  'db:settings:get': () => SettingsSnapshot
  /** What is left out stays as it is. */
  'db:settings:update': (change: Partial<SettingsSnapshot>) => SettingsSnapshot
}
