import { PlaceholderPage } from '../frame/placeholder-page.tsx'

export function JournalCalendarPage() {
  return <PlaceholderPage title="Calendar" />
}
