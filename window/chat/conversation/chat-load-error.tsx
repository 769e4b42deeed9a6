/*
 * Fills the conversation area with an alert when loading has failed, and its button calls
 * `onRetry`.
 */
import { Button } from '../../ui/button.tsx'

export function ChatLoadError({ onRetry }: { onRetry: () => void }) {
  return (
    <div role="alert" className="flex h-full flex-col items-center justify-center gap-3 pb-40 text-ui text-ink-soft">
      Couldn't load this chat.
      <Button variant="outline" onClick={onRetry}>
        Try again
      </Button>
    </div>
  )
}
