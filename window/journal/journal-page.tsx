import { PlaceholderPage } from '../frame/placeholder-page.tsx'

export function JournalPage() {
  return <PlaceholderPage title="Journal" />
}
