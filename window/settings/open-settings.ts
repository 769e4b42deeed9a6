import type { SettingsSection } from '../search-params.ts'

/** Heard by the layout of the open journal, so it does nothing while the journal is closed. */
export const OPEN_SETTINGS_EVENT = 'app:open-settings'

export interface OpenSettingsDetail {
  section?: SettingsSection
}

export function openSettingsSection(section?: SettingsSection): void {
  window.dispatchEvent(new CustomEvent<OpenSettingsDetail>(OPEN_SETTINGS_EVENT, { detail: { section } }))
}
