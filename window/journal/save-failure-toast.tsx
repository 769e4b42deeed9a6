import { CLOSE_FAILED_MESSAGE, useCloseFailure } from '../state/pending-edits.ts'
import { ToastCard } from '../ui/toast.tsx'
import { useSaveFailure } from './open-days.ts'

/**
 * An error that is shown as long as a day's text can't be saved, even over the lock screen. It isn't part of the toast
 * queue, because a newer toast would hide it there. All other toasts are hidden in the meantime, so this one also has
 * to say when the window can't be closed.
 */
export function SaveFailureToast() {
  const failure = useSaveFailure((state) => state.failure)
  const isCloseRefused = useCloseFailure((state) => state.hasFailed)
  if (failure === null) return null
  const [title, description] = isCloseRefused ? [CLOSE_FAILED_MESSAGE, failure] : [failure]
  return (
    <div className="fixed top-(--notice-top) left-1/2 lg:left-[calc(50%+var(--page-start,0px)/2)] z-[1000000000] -translate-x-1/2 [--width:min(28rem,calc(100vw-2rem))]">
      <ToastCard id="save-failure" kind="error" title={title} options={{ description, dismissible: false }} />
    </div>
  )
}
