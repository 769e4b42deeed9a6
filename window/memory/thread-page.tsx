import { PlaceholderPage } from '../frame/placeholder-page.tsx'

interface ThreadPageProps {
  threadId: string
  onDeleted?: () => void
  onOpenFullPage?: () => void
  presentation?: 'page' | 'dialog'
}

export function ThreadPage(_props: ThreadPageProps) {
  return <PlaceholderPage title="Thread" />
}
