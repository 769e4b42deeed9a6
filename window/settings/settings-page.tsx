import { PlaceholderPage } from '../frame/placeholder-page.tsx'
import type { SettingsSection } from '../search-params.ts'

export function SettingsPage(_props: { initialSection: SettingsSection | undefined }) {
  return <PlaceholderPage title="Settings" />
}
