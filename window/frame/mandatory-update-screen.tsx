import type { AppUpdateState } from '#shared/app-update.ts'
import { Button } from '../ui/button.tsx'

/** `onRetry` answers whether a download or an installation was started. */
export function MandatoryUpdateScreen({ state, onRetry }: { state: AppUpdateState; onRetry: () => Promise<boolean> }) {
  return (
    <div className="grid justify-items-center gap-4 text-center">
      <p className="text-lead text-ink">Orvale has to be updated before it can open your journal.</p>
      {state.error && (
        <p role="alert" className="text-ui text-danger">
          {state.error}
        </p>
      )}
      {state.error && <Button onClick={() => void onRetry()}>Try again</Button>}
    </div>
  )
}
