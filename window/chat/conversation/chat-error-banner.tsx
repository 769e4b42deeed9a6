/*
 * Shows an error message in an alert, with a button to retry and one to dismiss that each appear
 * only if their callback is passed.
 */
import { CircleAlert, RotateCcw, X } from 'lucide-react'
import { Alert, AlertDescription } from '../../ui/alert.tsx'
import { Button } from '../../ui/button.tsx'

interface ChatErrorBannerProps {
  message: string
  /**
   * `ChatConversation` passes none while a reply is running or the last prompt is being edited, so
   * the message then stands without Retry.
   */
  onRetry?: (() => void) | undefined
  onDismiss?: (() => void) | undefined
}

export function ChatErrorBanner({ message, onRetry, onDismiss }: ChatErrorBannerProps) {
  return (
    <Alert variant="destructive" className="mt-3 items-center py-1.5 pr-1.5 [&>svg]:mt-0">
      <CircleAlert className="size-4 shrink-0" />
      <AlertDescription className="py-1">{message}</AlertDescription>
      {onRetry && (
        <Button variant="ghost" size="sm" onClick={onRetry}>
          <RotateCcw className="size-3.5" />
          Retry
        </Button>
      )}
      {onDismiss && (
        <Button variant="ghost" size="icon-sm" aria-label="Dismiss" onClick={onDismiss}>
          <X />
        </Button>
      )}
    </Alert>
  )
}
