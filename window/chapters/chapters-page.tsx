import { PlaceholderPage } from '../frame/placeholder-page.tsx'

export function ChaptersPage() {
  return <PlaceholderPage title="Chapters" />
}
