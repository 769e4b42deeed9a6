import type { SettingsSnapshot } from '../settings.ts'

export interface SettingsRequests {
  'db:settings:get': () => SettingsSnapshot
  /** Changes only the given settings. Returns all of them. */
  'db:settings:update': (change: Partial<SettingsSnapshot>) => SettingsSnapshot
}
