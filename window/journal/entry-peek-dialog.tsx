import { useNavigate } from '@tanstack/react-router'
import { type DayKey, parseDayKey, toDayKey } from '#shared/day-key.ts'
import { PeekDialogShell } from '../frame/peek/peek-dialog-shell.tsx'
import { EntryPage } from './entry-page.tsx'

export function EntryPeekDialog({ date, closePage }: { date: DayKey; closePage: () => void }) {
  const navigate = useNavigate()
  return (
    <PeekDialogShell title="Journal entry" description="Read or edit this journal entry." onClose={closePage}>
      <EntryPage
        key={date}
        dayKey={parseDayKey(date) ? date : toDayKey(new Date())}
        presentation="dialog"
        onClose={closePage}
        onOpenFullPage={() => void navigate({ to: '/journal', search: { date, reflect: 'open' }, replace: true })}
      />
    </PeekDialogShell>
  )
}
