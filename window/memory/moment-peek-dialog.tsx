import { PeekDialogShell } from '../frame/peek/peek-dialog-shell.tsx'
import { useOpenAsFullPage } from '../frame/peek/peek-navigation.tsx'
import { MomentPage } from './moment-page.tsx'

export function MomentPeekDialog({ momentId, closePage }: { momentId: string; closePage: () => void }) {
  const openFullPage = useOpenAsFullPage({ type: 'moment', momentId })
  return (
    <PeekDialogShell title="Moment details" description="Review this moment." onClose={closePage}>
      <MomentPage momentId={momentId} closePage={closePage} onOpenFullPage={openFullPage} presentation="dialog" />
    </PeekDialogShell>
  )
}
