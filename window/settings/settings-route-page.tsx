import { getRouteApi } from '@tanstack/react-router'
import { SettingsPage } from './settings-page.tsx'

const route = getRouteApi('/_app/settings')

export function SettingsRoutePage() {
  return <SettingsPage initialSection={route.useSearch().section} />
}
