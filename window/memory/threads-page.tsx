import { PlaceholderPage } from '../frame/placeholder-page.tsx'

export function ThreadsPage() {
  return <PlaceholderPage title="Threads" />
}
