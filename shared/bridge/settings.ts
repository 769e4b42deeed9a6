import type { SettingsSnapshot } from '../settings.ts'

export interface SettingsRequests {
  'db:settings:get': () => SettingsSnapshot
  /** Changes only the given settings. Returns all settings. */
  'db:settings:update': (change: Partial<SettingsSnapshot>) => SettingsSnapshot
}
