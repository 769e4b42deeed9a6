import { PlaceholderPage } from '../frame/placeholder-page.tsx'

interface MomentPageProps {
  momentId: string
  closePage: () => void
  onOpenFullPage?: () => void
  presentation?: 'page' | 'dialog'
}

export function MomentPage(_props: MomentPageProps) {
  return <PlaceholderPage title="Moment" />
}
