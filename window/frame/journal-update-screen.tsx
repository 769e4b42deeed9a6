import { Spinner } from '../ui/spinner.tsx'

export function JournalUpdateScreen() {
  return (
    <p role="status" className="flex items-center gap-3 text-ui text-ink-soft">
      <Spinner aria-hidden /> Updating your journal…
    </p>
  )
}
