import { PlaceholderPage } from '../frame/placeholder-page.tsx'

export function HomePage() {
  return <PlaceholderPage title="Home" />
}
