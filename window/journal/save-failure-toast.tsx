import { ToastCard } from '../ui/toast.tsx'
import { useSaveFailure } from './open-days.ts'

/**
 * Stands as long as written text is not in the journal, also over the lock screen. The queue of toasts shows its newest, so
 * this one has a place of its own, and they wait behind it.
 */
export function SaveFailureToast() {
  const failure = useSaveFailure((state) => state.failure)
  return (
    failure !== null && (
      <div className="fixed top-6 left-1/2 lg:left-[calc(50%+var(--page-start,0px)/2)] z-[1000000000] -translate-x-1/2 [--width:min(28rem,calc(100vw-2rem))]">
        <ToastCard id="save-failure" kind="error" title={failure} options={{ dismissible: false }} />
      </div>
    )
  )
}
