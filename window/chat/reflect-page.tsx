import { PlaceholderPage } from '../frame/placeholder-page.tsx'

export function ReflectPage() {
  return <PlaceholderPage title="Chat" />
}
