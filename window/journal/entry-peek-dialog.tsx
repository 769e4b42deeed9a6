import type { DayKey } from '#shared/day-key.ts'
import { PeekDialogShell } from '../frame/peek/peek-dialog-shell.tsx'
import { PlaceholderPage } from '../frame/placeholder-page.tsx'

export function EntryPeekDialog({ closePage }: { date: DayKey; closePage: () => void }) {
  return (
    <PeekDialogShell title="Journal entry" description="Read or edit this journal entry." onClose={closePage}>
      <PlaceholderPage title="Journal" />
    </PeekDialogShell>
  )
}
