import { CLOSE_REFUSED, useRefusedClose } from '../state/pending-edits.ts'
import { ToastCard } from '../ui/toast.tsx'
import { useSaveFailure } from './open-days.ts'

/**
 * Stands as long as written text is not in the journal, also over the lock screen. The queue of toasts shows its newest, so
 * this one has a place of its own, and they wait behind it: it also has to say that the window can't close yet.
 */
export function SaveFailureToast() {
  const failure = useSaveFailure((state) => state.failure)
  const isCloseRefused = useRefusedClose((state) => state.isRefused)
  if (failure === null) return null
  const [title, description] = isCloseRefused ? [CLOSE_REFUSED, failure] : [failure]
  return (
    <div className="fixed top-(--notice-top) left-1/2 lg:left-[calc(50%+var(--page-start,0px)/2)] z-[1000000000] -translate-x-1/2 [--width:min(28rem,calc(100vw-2rem))]">
      <ToastCard id="save-failure" kind="error" title={title} options={{ description, dismissible: false }} />
    </div>
  )
}
