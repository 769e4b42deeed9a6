import type { SettingsSection } from '../search-params.ts'

/** The event that opens the settings. Only the unlocked journal listens to it, so it does nothing on other screens. */
export const OPEN_SETTINGS_EVENT = 'app:open-settings'

export interface OpenSettingsDetail {
  section?: SettingsSection
}

export function openSettingsSection(section?: SettingsSection): void {
  window.dispatchEvent(new CustomEvent<OpenSettingsDetail>(OPEN_SETTINGS_EVENT, { detail: { section } }))
}
